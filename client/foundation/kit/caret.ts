import { type ChangeEvent, useLayoutEffect, useState } from 'react'

/**
 * Keeps the caret after the same digit when separators are added to a number or removed. `stripSeparators` returns a text without
 * separators.
 */
export function useCaretRestoration(stripSeparators: (text: string) => string) {
  const [lastChange, setLastChange] = useState<{ input: HTMLInputElement; charsBeforeCaret: number }>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once after each typed character
  useLayoutEffect(() => {
    if (!lastChange) return
    const { input, charsBeforeCaret } = lastChange
    let caret = 0
    while (
      caret < input.value.length &&
      stripSeparators(input.value.slice(0, caret)).length < charsBeforeCaret
    )
      caret++
    input.setSelectionRange(caret, caret)
  }, [lastChange])
  return ({ target: input }: ChangeEvent<HTMLInputElement>) =>
    setLastChange({
      input,
      charsBeforeCaret: stripSeparators(input.value.slice(0, input.selectionStart ?? undefined)).length,
    })
}
