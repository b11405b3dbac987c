import { act, fireEvent } from '@testing-library/react'

/**
 * Types a barcode like a scanner. All keys have the same timestamp, because on a busy machine they would otherwise look as slow
 * as a person's. `onKey` is called for each key that reaches the field.
 */
export const scan = (code: string, field: Element = document.body, onKey?: (key: string) => void) =>
  act(async () => {
    const timeStamp = performance.now() + 100
    for (const key of [...code, 'Enter']) {
      const keyEvent = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
      const isDefaultAllowed = fireEvent(
        field,
        Object.defineProperty(keyEvent, 'timeStamp', { value: timeStamp }),
      )
      if (isDefaultAllowed && key !== 'Enter') onKey?.(key)
    }
  })
