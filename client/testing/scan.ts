import { act, fireEvent } from '@testing-library/react'

/**
 * Types a barcode like a scanner. All keys have the same timestamp, because on a busy machine they would otherwise look as slow
 * as a person's. `put` is called for each key that reaches the field.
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
