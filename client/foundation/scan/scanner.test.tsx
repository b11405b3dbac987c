import { act, fireEvent, render, screen } from '@testing-library/react'
import { type ReactNode, useState } from 'react'
import { createMemoryRouter, RouterProvider } from 'react-router'
import { beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { BarcodeLookup } from '../../../contract/reports/barcodes.ts'
import { aRecord } from '../../testing/blank.ts'
import { scan as scanCode } from '../../testing/scan.ts'
import { CurrentUrl } from '../../testing/screen.tsx'
import { dropConnection, mockServer } from '../../testing/server.ts'
import { AmountField, BottomSheet, ImeiField, SearchBox, TextArea } from '../kit/index.ts'
import { switchLanguage } from '../text/translator.ts'
import { GlobalScanHandler } from './GlobalScanHandler.tsx'
import { ScanBuffer } from './scanBuffer.ts'
import { installScanListener, subscribeScans, useBarcodeScan } from './scanner.ts'

let now = 10_000
/** Presses a key `gap` milliseconds after the last one. Returns false if the app has prevented the key's default action. */
function press(key: string, gap: number, more: KeyboardEventInit = {}, on: Element = document.body) {
  now += gap
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more })
  Object.defineProperty(event, 'timeStamp', { value: now })
  let isDefaultAllowed = true
  act(() => {
    isDefaultAllowed = on.dispatchEvent(event)
  })
  return isDefaultAllowed
}
function scan(code: string, end = 'Enter', on?: Element) {
  now += 1000
  for (const key of code) press(key, 15, {}, on)
  return press(end, 15, {}, on)
}

test.each<{ rule: string; keys: string; gap?: number; endGap?: number; end?: string; code?: string }>([
  { rule: 'accepts a code that ends with Enter', keys: '356938035643809', code: '356938035643809' },
  { rule: 'accepts a code that ends with Tab', keys: 'VQ000123', end: 'Tab', code: 'VQ000123' },
  { rule: 'removes the barcode type’s prefix', keys: ']C112345', code: '12345' },
  { rule: 'extracts the IMEI from a label', keys: 'IMEI1: 356938035643809/01', code: '356938035643809' },
  { rule: 'ignores a prefix without a code', keys: ']C1' },
  { rule: 'ignores slow typing', keys: '1234', gap: 90 },
  { rule: 'ignores codes under four characters', keys: '123' },
  { rule: 'ignores an Enter that comes too late', keys: '12345', endGap: 1600 },
  { rule: 'converts Urdu digits to Latin digits', keys: '۳۵۶۹', code: '3569' },
])('scan detection $rule', ({ keys, gap = 20, endGap = 20, end = 'Enter', code }) => {
  const buffer = new ScanBuffer()
  let at = 500
  const push = (key: string, after: number) => {
    at += after
    return buffer.push({ key, code: '', shiftKey: false, timeStamp: at } as KeyboardEvent)
  }
  for (const key of keys) expect(push(key, gap)).toBeUndefined()
  expect(push(end, endGap)).toBe(code)
  expect(push(end, 1), 'a second Enter must not repeat the code').toBeUndefined()
})

test('a barcode scanner works on a computer with an Urdu keyboard layout', () => {
  const buffer = new ScanBuffer()
  const keys = [
    { key: 'Shift', code: 'ShiftLeft', shiftKey: true },
    { key: 'ّ', code: 'KeyV', shiftKey: true },
    { key: 'ق', code: 'KeyQ', shiftKey: false },
    { key: '۔', code: 'Minus', shiftKey: false },
    { key: '۷', code: 'Digit7', shiftKey: false },
    { key: 'Enter', code: 'Enter', shiftKey: false },
  ]
  const codes = keys.map((key, i) => buffer.push({ ...key, timeStamp: 100 + i } as KeyboardEvent))
  expect(codes.at(-1)).toBe('Vq-7')
})

const onScannedCode = vi.fn()
function Screen({
  name,
  on = true,
  underSheet = false,
}: {
  name: string
  on?: boolean
  underSheet?: boolean
}) {
  const [count, setCount] = useState(0)
  useBarcodeScan(
    on
      ? (code) => {
          onScannedCode(`${name} ${count}: ${code}`)
          setCount(count + 1)
        }
      : undefined,
    { underSheet },
  )
  return <input aria-label={name} />
}

beforeAll(() => void installScanListener())
beforeEach(() => {
  onScannedCode.mockClear()
  act(() => switchLanguage('en'))
})

test('a scanned code goes to the screen opened last, and after it closes to the screen below', () => {
  const page = (picker: boolean) => [
    <Screen key="w" name="wizard" />,
    picker && <Screen key="p" name="picker" />,
  ]
  const { rerender } = render(page(false))
  scan('AAAA')
  rerender(page(true))
  scan('BBBB')
  rerender(page(false))
  scan('CCCC')
  expect(onScannedCode.mock.calls.flat()).toEqual(['wizard 0: AAAA', 'picker 0: BBBB', 'wizard 1: CCCC'])
})

test('the key that ends a scan is suppressed, but not an Enter that the user presses', () => {
  render(<Screen name="wizard" />)
  const field = screen.getByLabelText('wizard')
  const seenByPage = vi.fn()
  field.addEventListener('keydown', ({ key }) => seenByPage(key))

  expect(scan('1234', 'Tab', field), 'the scanner’s Tab must not leave the field').toBe(false)
  expect(seenByPage.mock.calls.flat(), 'keys that reach the page').toEqual(['1', '2', '3', '4'])
  for (const key of '1234') press(key, 200, {}, field)
  expect(press('Enter', 200, {}, field), 'a typed Enter must submit the form').toBe(true)
  for (const key of '1234') press(key, 15, {}, field)
  expect(
    press('Enter', 15, { isComposing: true }, field),
    'Enter must confirm a word that is still being composed',
  ).toBe(true)
  expect(onScannedCode).toHaveBeenCalledTimes(1)
})

test('codes scanned while no handler is installed are delivered to the next handler', () => {
  scan('AAAA')
  scan('BBBB')
  const receiveCode = vi.fn()
  const leave = subscribeScans(receiveCode)
  expect(receiveCode.mock.calls.flat()).toEqual(['AAAA', 'BBBB'])
  leave()
})

test.each([
  { what: 'a password', form: <input type="password" /> },
  { what: 'a one-time code', form: <input autoComplete="one-time-code" /> },
  { what: 'a PIN with visible digits', form: <input data-secret /> },
  {
    what: 'a new PIN above a password field',
    form: [<input key="new" />, <input key="old" type="password" />],
  },
  {
    what: 'a PIN while a button has the focus',
    form: [<button type="submit" key="b" />, <input key="p" type="password" />],
  },
])('$what, typed as fast as a scanner, is not treated as a scanned code', ({ form }) => {
  const onScan = vi.fn()
  window.addEventListener('scan', onScan)
  const { container, unmount } = render(<form>{form}</form>)
  const isDefaultAllowed = scan('8234', 'Enter', container.querySelector('form > *')!)
  // Before the sign-in, no handler is installed. The PIN must not be kept for the next handler.
  scan('8234')
  unmount()
  const receiveCode = vi.fn()
  subscribeScans(receiveCode)()
  expect(isDefaultAllowed, 'Enter must submit the form').toBe(true)
  window.removeEventListener('scan', onScan)
  expect([...receiveCode.mock.calls, ...onScan.mock.calls]).toEqual([])
})

test('a PIN typed while its field has lost the focus is not passed to the sale as a scanned code', () => {
  const pin = (
    <form>
      <input type="password" />
    </form>
  )
  const page = (open: boolean) => (
    <>
      <Screen name="sale" />
      <BottomSheet open={open} onClose={() => {}} title={{ en: 'Check' }}>
        {pin}
      </BottomSheet>
    </>
  )
  const { rerender } = render(page(true))
  scan('8234')
  scan('8234', 'Enter', screen.getByRole('dialog'))
  expect(onScannedCode).not.toHaveBeenCalled()
  rerender(page(false))
  scan('AAAA')
  expect(onScannedCode.mock.calls.flat()).toEqual(['sale 0: AAAA'])
})

function openApp() {
  const element = (
    <>
      <GlobalScanHandler />
      <CurrentUrl />
    </>
  )
  render(<RouterProvider router={createMemoryRouter([{ path: '*', element }])} />)
}

const { device, item } = BarcodeLookup.shape
const nothing = aRecord(BarcodeLookup, { kind: 'none' })
test.each<{ what: string; answer: Partial<BarcodeLookup>; page: string }>([
  {
    what: 'phone',
    answer: { kind: 'device', device: aRecord(device.unwrap(), { id: 'u1' }) },
    page: '/stock/u1',
  },
  {
    what: 'charger',
    answer: { kind: 'item', item: aRecord(item.unwrap(), { sku: 'CH 1&2' }) },
    page: '/accessories?q=CH%201%262',
  },
  { what: 'repair', answer: { kind: 'repair', repair: { id: 'r1' } }, page: '/repairs/r1' },
])('the scanned code of a $what opens the matching page', async ({ answer, page }) => {
  const asked = mockServer({ 'GET /barcodes/lookup': { ...nothing, ...answer } })
  openApp()
  scan('A/1234')
  await screen.findByText(page)
  expect(asked[0]?.path).toMatch(/\/api\/v1\/barcodes\/lookup\?code=A%2F1234$/)
  expect(screen.queryByTestId('scan-miss')).toBeNull()
})

test('after two scans, the second code’s page stays open, even if the first scan is answered later', async () => {
  let answerFirst = () => {}
  const late = new Promise<void>((resolve) => {
    answerFirst = resolve
  })
  mockServer({
    'GET /barcodes/lookup': async ({ query }) => {
      if (query.code === 'R-000001') await late
      return { ...nothing, kind: 'repair', repair: { id: query.code! } }
    },
  })
  openApp()
  scan('R-000001')
  scan('R-000002')
  await screen.findByText('/repairs/R-000002')
  await act(async () => answerFirst())
  await act(() => new Promise((resolve) => setTimeout(resolve, 20)))
  screen.getByText('/repairs/R-000002')
})

test.each([
  { why: 'the shop does not know', reply: nothing, words: 'Item not found' },
  { why: 'could not be looked up', reply: dropConnection, words: 'No internet connection' },
])('a scanned code that $why shows a message with the button "Add it"', async ({ reply, words }) => {
  mockServer({ 'GET /barcodes/lookup': reply })
  openApp()
  scan('356938035643809')
  expect((await screen.findByTestId('scan-miss')).textContent).toMatch(RegExp(`^${words}.*356938035643809`))
  fireEvent.click(screen.getByText('Add it'))
  await screen.findByText('/purchase/new?code=356938035643809')
  expect(screen.queryByTestId('scan-miss')).toBeNull()
})

test('a scanned receipt of another branch shows the branch’s name, but no button "Add it"', async () => {
  mockServer({ 'GET /barcodes/lookup': { ...nothing, in_branch: 'Township' } })
  openApp()
  scan('INV-000064.3F37E1')
  expect((await screen.findByTestId('scan-miss')).textContent).toContain('This is from Township')
  expect(screen.queryByText('Add it')).toBeNull()
})

test('a code scanned into a form’s text field stays there, but a code scanned into a list’s search opens its page', async () => {
  mockServer({
    'GET /barcodes/lookup': { ...nothing, kind: 'device', device: aRecord(device.unwrap(), { id: 'u1' }) },
  })
  const page = [<GlobalScanHandler key="app" />, <CurrentUrl key="at" />, <Fields key="form" />]
  render(
    <RouterProvider
      router={createMemoryRouter([{ path: '*', element: page }], { initialEntries: ['/repairs/new'] })}
    />,
  )
  const scanAndRead = async (name: string) => {
    const field = screen.getByLabelText<HTMLInputElement>(name)
    field.focus()
    await scanInto(field)
    await act(() => new Promise((resolve) => setTimeout(resolve, 20)))
    return [field.value, Boolean(screen.queryByText('/repairs/new'))]
  }
  expect(await scanAndRead('IMEI')).toEqual(['356938035643809', true])
  expect(await scanAndRead('Message')).toEqual(['356938035643809', true])
  expect(await scanAndRead('Amount')).toEqual(['500', true])
  await scanAndRead('Search')
  await screen.findByText('/stock/u1')
})

function Fields() {
  const [text, setText] = useState('')
  const [amount, setAmount] = useState('500')
  const [imei, setImei] = useState('')
  return (
    <>
      <AmountField label={{ en: 'Amount' }} value={amount} onChange={setAmount} />
      <ImeiField label={{ en: 'IMEI' }} scan={false} value={imei} onChange={setImei} />
      <TextArea label={{ en: 'Message' }} value={text} onChange={setText} />
      <SearchBox placeholder={{ en: 'Search' }} value={text} onChange={setText} />
    </>
  )
}

describe('while a sheet is open', () => {
  const sheet = (content: ReactNode, open = true) => (
    <BottomSheet open={open} onClose={() => {}} title={{ en: 'Payment' }}>
      {content}
    </BottomSheet>
  )

  test('a scanned code is not looked up on the server', async () => {
    const asked = mockServer()
    render(
      <RouterProvider
        router={createMemoryRouter([
          { path: '*', element: [<GlobalScanHandler key="app" />, sheet('', true)] },
        ])}
      />,
    )
    scan('356938035643809')
    expect(asked).toEqual([])
  })

  test.each([
    { who: 'nobody if only the page handles scans', got: [] },
    { who: 'a sheet with its own scan handler', inside: 'sheet', got: ['sheet 0: AAAA'] },
    { who: 'a page that also scans under a sheet', underSheet: true, got: ['page 0: AAAA'] },
  ])('scanned codes go to $who', ({ inside, underSheet = false, got: expected }) => {
    const page = (open: boolean) => (
      <>
        <Screen name="page" underSheet={underSheet} />
        {sheet(inside && <Screen name={inside} />, open)}
      </>
    )
    const { rerender } = render(page(false))
    rerender(page(true))
    scan('AAAA')
    expect(onScannedCode.mock.calls.flat()).toEqual(expected)
    rerender(page(false))
    scan('BBBB')
    expect(onScannedCode.mock.calls.flat().at(-1)).toMatch(/^page \d: BBBB$/)
  })

  test('a scanned IMEI is entered into an IMEI field, but not into an amount field', async () => {
    render(sheet(<Fields />))
    const scanAndReadValue = async (name: string) => {
      const field = screen.getByLabelText<HTMLInputElement>(name)
      field.focus()
      await scanInto(field)
      return field.value
    }
    expect(await scanAndReadValue('Amount')).toBe('500')
    expect(await scanAndReadValue('IMEI')).toBe('356938035643809')
  })

  test('a short scanned code is removed from an amount, but zeros from a key that is held down stay', async () => {
    render(sheet(<Fields />))
    const field = screen.getByLabelText<HTMLInputElement>('Amount')
    field.focus()
    await scanInto(field, '7788')
    expect(field.value).toBe('500')
    await scanInto(field, '0000')
    expect(field.value).toBe('5000000')
  })
})

/** Scans a code into a field. Like a browser, adds only the characters whose key events weren't prevented. */
const scanInto = (field: HTMLInputElement, code = '356938035643809') =>
  scanCode(code, field, (key) => fireEvent.change(field, { target: { value: field.value + key } }))
