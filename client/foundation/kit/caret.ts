import { type ChangeEvent, useLayoutEffect, useState } from 'react'

/**
 * Keeps the caret after the same digit when separators are added to a number or removed. `bare` returns a text without
 * separators.
 */
export function useKeptCaret(bare: (text: string) => string) {
  const [typed, setTyped] = useState<{ input: HTMLInputElement; kept: number }>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: once after each key
  useLayoutEffect(() => {
    if (!typed) return
    const { input, kept } = typed
    let caret = 0
    while (caret < input.value.length && bare(input.value.slice(0, caret)).length < kept) caret++
    input.setSelectionRange(caret, caret)
  }, [typed])
  return ({ target: input }: ChangeEvent<HTMLInputElement>) =>
    setTyped({ input, kept: bare(input.value.slice(0, input.selectionStart ?? undefined)).length })
}
