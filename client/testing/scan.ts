import { act, fireEvent } from '@testing-library/react'

/**
 * As a scanner types a code: all keys at one moment of their own clock, since a busy machine would turn the scanner into a hand.
 * `put` is told each key that has reached the field.
 */
export const scan = (code: string, field: Element = document.body, put?: (key: string) => void) =>
  act(async () => {
    const timeStamp = performance.now() + 100
    for (const key of [...code, 'Enter']) {
      const press = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
      const goesOn = fireEvent(field, Object.defineProperty(press, 'timeStamp', { value: timeStamp }))
      if (goesOn && key !== 'Enter') put?.(key)
    }
  })
