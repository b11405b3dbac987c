import { fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { Link, MemoryRouter } from 'react-router'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFocusRestoration } from './focusRestoration.ts'
import { installScanListener, useBarcodeScan } from './foundation/scan/scanner.ts'
import { scan } from './testing/scan.ts'

/** Like a sale of items: the search for the customer appears with the first item. */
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

test('an item that is scanned right after F2 doesn’t leave its code in the search for the customer', async () => {
  onTestFinished(installScanListener())
  const insertText = vi.fn()
  Object.assign(document, { execCommand: insertText })
  onTestFinished(() => void Reflect.deleteProperty(document, 'execCommand'))
  render(<Sale />, { wrapper: MemoryRouter })
  fireEvent.click(screen.getByText('F2'))
  screen.getByRole('heading').focus()
  await scan('VQ000004', screen.getByRole('heading'))
  expect(await screen.findByRole('textbox')).not.toBe(document.activeElement)
  expect(insertText).not.toHaveBeenCalled()
})
