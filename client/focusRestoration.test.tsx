/*
 * Checks that a barcode scan right after a function key cancels the pending focus, so that the
 * search field which appears with the scanned item gets neither the focus nor the letters of the
 * code.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { Link, MemoryRouter } from 'react-router'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFocusRestoration } from './focusRestoration.ts'
import { installScanListener, useBarcodeScan } from './foundation/scan/scanner.ts'
import { scan } from './testing/scan.ts'

/** Works like the sale screen, where the customer search appears with the first item. */
function Sale() {
  useFocusRestoration()
  const [hasItem, setHasItem] = useState(false)
  useBarcodeScan(() => setHasItem(true))
  return (
    <main>
      <h1>Sell</h1>
      <Link to="/sale/new" state={{ isOpenedByKey: true }}>
        F2
      </Link>
      {hasItem && <input inputMode="search" />}
    </main>
  )
}

test('the code of an item scanned right after F2 isn’t typed into the customer search', async () => {
  onTestFinished(installScanListener())
  const insertText = vi.fn()
  // The hook inserts the collected letters with `execCommand`, so this stub on `document` shows
  // whether it did. The cleanup below deletes the stub again, to keep it out of other tests.
  Object.assign(document, { execCommand: insertText })
  onTestFinished(() => void Reflect.deleteProperty(document, 'execCommand'))
  render(<Sale />, { wrapper: MemoryRouter })
  fireEvent.click(screen.getByText('F2'))
  screen.getByRole('heading').focus()
  await scan('VQ000004', screen.getByRole('heading'))
  expect(await screen.findByRole('textbox')).not.toBe(document.activeElement)
  expect(insertText).not.toHaveBeenCalled()
})
