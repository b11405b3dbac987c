/*
 * Tests the path from a tap to a saved, shared or printed document, with the server, the browser's
 * download and the phone's plugins replaced by stubs. Requests end in the stubbed `fetch` and are
 * recorded by `onRequest`; a click on a download link is recorded by `onFileSaved`. Most tests
 * render a real panel, tap it and check those two records or the visible text. Tests about
 * timeouts put in their own `fetch` that never answers, and move a fake clock.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { signIn } from '../../testing/server.ts'
import { isOnline } from '../connection/online.ts'
import { switchLanguage } from '../text/translator.ts'
import {
  downloadFile,
  ExportButtons,
  printDocument,
  SharePdfPanel,
  useDocumentLanguage,
  withDocumentLanguage,
} from './index.ts'
import { readPage } from './page.ts'

const onRequest = vi.fn<(path: string, body?: unknown) => void>()
const onFileSaved = vi.fn<(name: string) => void>()

// The interface language and the document language are separate settings, so both are set.
// Expected paths therefore end in `lang=en` unless a test changes it.
beforeEach(() => {
  act(() => switchLanguage('en'))
  signIn()
  useDocumentLanguage.getState().set('en')
  // The stub decides by the path: "refused" gives a 403, the link endpoint gives a URL, and
  // anything else gives a small file.
  vi.stubGlobal('fetch', async (path: string, { body }: RequestInit = {}) => {
    onRequest(path, body && JSON.parse(String(body)))
    if (path.includes('refused'))
      return new Response('{"error":{"code":"forbidden","message_en":"Ask the owner."}}', { status: 403 })
    if (path === '/api/v1/auth/link') return new Response('{"url":"/api/v1/signed"}')
    // Uses `includes` because the export buttons append a query to the path. For other paths no
    // name is sent, so the default name is used.
    const headers = path.includes('/files/named')
      ? { 'Content-Disposition': 'attachment; filename="day-2026.xlsx"' }
      : undefined
    // Use the `Blob` of the simulated browser, because its `FileReader` rejects the one of Node.
    return Object.assign(new Response('', { headers }), { blob: async () => new Blob(['content']) })
  })
  // A function and not an arrow, because `this` is the clicked link, whose `download` attribute
  // holds the file name.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    onFileSaved(this.download)
  })
  URL.createObjectURL = () => 'blob:file'
  URL.revokeObjectURL = () => {}
})
// Clears the recorded calls, so that a test that compares the whole list of calls doesn't see
// those of the test before.
afterEach(() => {
  vi.unstubAllGlobals()
  vi.clearAllMocks()
})

// The cases cover a path with a query (`&`), one without (`?`), and one that already names a
// language, which stays as it is.
test.each([
  {
    path: '/api/v1/payments/7/receipt?format=thermal',
    full: '/api/v1/payments/7/receipt?format=thermal&lang=ur',
  },
  { path: '/api/v1/exports/khata', full: '/api/v1/exports/khata?lang=ur' },
  { path: '/api/v1/exports/khata?lang=en&format=pdf', full: '/api/v1/exports/khata?lang=en&format=pdf' },
] as const)('if documents are in Urdu, $path is requested as $full', ({ path, full }) => {
  useDocumentLanguage.getState().set('ur')
  expect(withDocumentLanguage(path)).toBe(full)
})

// Without a choice, a receipt and the statement or ledger of one party follow the shop's language,
// while the lists and reports here stay English.
test.each([
  { path: '/api/v1/payments/7/receipt', lang: 'ur' },
  { path: '/api/v1/exports/parties/7/statement', lang: 'ur' },
  { path: '/api/v1/exports/parties/7/ledger?date_from=2026-01-01', lang: 'ur' },
  { path: '/api/v1/exports/parties', lang: 'en' },
  { path: '/api/v1/exports/khata', lang: 'en' },
  { path: '/api/v1/repairs/report', lang: 'en' },
  { path: '/api/v1/shop-audit/report?mode=detail', lang: 'en' },
] as const)(
  'if the user has chosen no document language and the shop’s is Urdu, $path is requested in "$lang"',
  ({ path, lang }) => {
    useDocumentLanguage.setState({ chosenLanguage: null, shopLanguage: 'ur' })
    // Accepts either separator, but requires the language to be the last parameter.
    expect(withDocumentLanguage(path)).toMatch(new RegExp(`[?&]lang=${lang}$`))
  },
)

test('a download has the server’s file name or a default name, and a refused download saves no file', async () => {
  await downloadFile('/api/v1/files/named')
  await downloadFile('/api/v1/files/unnamed')
  // The message comes from `message_en` in the stubbed 403 answer. The list of saved files below
  // has two entries, so this call added none.
  await expect(downloadFile('/api/v1/files/refused')).rejects.toMatchObject({ messageEn: 'Ask the owner.' })
  expect(onFileSaved.mock.calls).toEqual([['day-2026.xlsx'], ['export.csv']])
})

test.each([
  ['/api/v1/files/named', 'day-2026.xlsx'],
  ['/api/v1/files/unnamed', 'expenses.xlsx'],
] as const)(
  'the list %s is saved as %s: the screen names it only if the server sends no name',
  async (path, file) => {
    render(<ExportButtons path={path} name="expenses" />)
    fireEvent.click(screen.getByRole('button', { name: 'Download' }))
    fireEvent.click(screen.getByText('Excel'))
    await vi.waitFor(() => expect(onFileSaved).toHaveBeenCalledWith(file))
  },
)

test('printing a document that the server refuses shows the reason', async () => {
  // Returns no window, so the reason has to appear in the sheet, which closes on the tap and opens
  // again with the error.
  vi.spyOn(window, 'open').mockReturnValue(null)
  render(<ExportButtons path="/api/v1/files/refused" name="hisaab" />)
  fireEvent.click(screen.getByRole('button', { name: 'Download' }))
  fireEvent.click(screen.getByText('Print'))
  expect(await screen.findByText('Ask the owner.')).toBeTruthy()
})

/** Taps the buttons that share the expenses as an Excel file. */
function shareWorkbook() {
  render(
    <ExportButtons
      path="/api/v1/exports/expenses?date_from=2026-01-01"
      name="hisaab"
      formats={['pdf', 'xlsx']}
    />,
  )
  fireEvent.click(screen.getByRole('button', { name: 'Share' }))
  // CSV is missing because `formats` leaves it out, and printing because the sheet is in share
  // mode.
  expect(screen.queryByText('CSV')).toBeNull()
  expect(screen.queryByText('Print')).toBeNull()
  fireEvent.click(screen.getByText('Excel'))
}

test('a file that is ready too late to share is shared by another tap, without creating it again', async () => {
  const shared = vi.fn<(content: ShareData) => Promise<void>>()
  // The first attempt fails as if the tap were too long ago, which makes the button for another
  // tap appear.
  shared.mockRejectedValueOnce(new DOMException('no fresh tap', 'NotAllowedError'))
  // The user closes the share menu without a choice.
  shared.mockRejectedValueOnce(new DOMException('closed', 'AbortError'))
  vi.stubGlobal('navigator', { ...navigator, canShare: () => true, share: shared })
  shareWorkbook()

  const readyToShareText = 'File ready — tap to share'
  fireEvent.click(await screen.findByText(readyToShareText))
  await vi.waitFor(() => expect(screen.queryByText(readyToShareText)).toBeNull())
  // Both attempts got the same file name, and the single request below proves that the second tap
  // reused the file.
  expect(shared.mock.calls.map(([{ files }]) => files?.[0]?.name)).toEqual(Array(2).fill('hisaab.xlsx'))
  expect(onRequest.mock.calls).toEqual([
    ['/api/v1/exports/expenses?date_from=2026-01-01&format=xlsx&lang=en', undefined],
  ])
})

const downloadedInsteadText = 'This device cannot share files, so it was downloaded instead.'

// `navigator` isn't replaced here. The simulated browser offers no sharing of files, so
// `shareDocumentFile` saves the file and returns `saved`.
test('a browser that can’t share files downloads them and says so', async () => {
  shareWorkbook()
  expect(await screen.findByText(downloadedInsteadText)).toBeTruthy()
  expect(onFileSaved).toHaveBeenCalledWith('hisaab.xlsx')
})

test('a PDF request without an answer fails after a minute and can be repeated', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // The promise settles just when its signal aborts, so a released button proves that the request
  // was given up.
  vi.stubGlobal(
    'fetch',
    // The server still answers other requests, so the device isn't offline.
    async (path: string, { signal }: RequestInit = {}) =>
      path.endsWith('/me')
        ? new Response()
        : new Promise((_, reject) => signal?.addEventListener('abort', reject)),
  )
  render(<SharePdfPanel path="/api/v1/payments/7/receipt" name="PAY-7" title="Receipt" />)
  // Searches anew at each call and accepts both labels, because the text changes while the PDF is
  // being made.
  const button = () => screen.getByRole<HTMLButtonElement>('button', { name: /Download PDF|Making/ })
  fireEvent.click(button())
  // At 59 seconds the button is still locked; one second later, at 60, it can be tapped again.
  await act(() => vi.advanceTimersByTimeAsync(59_000))
  expect(button().disabled).toBe(true)
  await act(() => vi.advanceTimersByTimeAsync(1_000))
  expect(button().disabled).toBe(false)
  // `getByText` throws if the text is missing, so this line is a check too.
  screen.getByText(/No internet connection/)
  expect(isOnline()).toBe(true)
})

test('a document whose fonts never load is created without them', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // The page itself arrives at once, but its stylesheet request hangs until it is aborted.
  vi.stubGlobal('fetch', async (path: string | URL, { signal }: RequestInit = {}) =>
    String(path).includes('fonts')
      ? new Promise((_, reject) => signal?.addEventListener('abort', reject))
      : new Response('<link rel="stylesheet" href="/api/v1/documents/fonts.css">Paid 500'),
  )
  const onPageRead = vi.fn()
  // Not awaited, because the promise can't settle before the fake clock is moved on the next line.
  readPage('/api/v1/payments/7/receipt').then((page) => onPageRead(page.body.textContent))
  await vi.advanceTimersByTimeAsync(20_000)
  expect(onPageRead).toHaveBeenCalledWith('Paid 500')
})

test('a file that the browser refuses to share even after another tap is downloaded instead', async () => {
  // Rejects each time, unlike the test above, where the second attempt ends with a closed menu.
  // The second refusal must lead to a download and not to the same button again.
  const share = () => Promise.reject(new DOMException('Permission denied', 'NotAllowedError'))
  vi.stubGlobal('navigator', { ...navigator, canShare: () => true, share })
  shareWorkbook()
  fireEvent.click(await screen.findByText('File ready — tap to share'))
  expect(await screen.findByText(downloadedInsteadText)).toBeTruthy()
  expect(screen.queryByText('File ready — tap to share')).toBeNull()
  expect(onFileSaved).toHaveBeenCalledWith('hisaab.xlsx')
})

test('the Android app prints in the phone’s browser, and saves downloads in the Documents folder', async () => {
  // One mock stands for both plugins, so its last call shows whether a file was written or a URL
  // opened. The answer has the fields for both.
  const callPlugin = vi.fn<(options: object) => Promise<object>>(async () => ({
    completed: true,
    uri: 'file:///x',
  }))
  const Plugins = { AppLauncher: { openUrl: callPlugin }, Filesystem: { writeFile: callPlugin } }
  vi.stubGlobal('Capacitor', { isNativePlatform: () => true, Plugins })

  await printDocument('/api/v1/payments/7/receipt?format=thermal')
  // The path to print is exchanged for a signed URL, which the phone's browser then opens.
  // `autoprint=1` is added after the language.
  expect(onRequest).toHaveBeenCalledWith('/api/v1/auth/link', {
    path: '/api/v1/payments/7/receipt?format=thermal&lang=en&autoprint=1',
  })
  expect(callPlugin).toHaveBeenLastCalledWith({ url: '/api/v1/signed' })

  // The slash in the name must become a hyphen, as it would otherwise separate folders in the path
  // of the file.
  render(<ExportButtons path="/api/v1/exports/khata" name="khata-Ali/Omar" />)
  fireEvent.click(screen.getByRole('button', { name: 'Download' }))
  fireEvent.click(screen.getByText('CSV'))
  const file = {
    path: 'Veltora/khata-Ali-Omar.csv',
    data: btoa('content'),
    directory: 'DOCUMENTS',
    recursive: true,
  }
  await vi.waitFor(() => expect(callPlugin).toHaveBeenLastCalledWith(file))
  expect(await screen.findByText('Saved on the phone: Documents › Veltora')).toBeTruthy()

  // If the phone is full, the browser downloads the file instead, and no message says that it was saved on the phone.
  callPlugin.mockRejectedValueOnce(new Error('No space left'))
  // The sheet is still open, so the same row is tapped again. Writing fails once, and the fallback
  // asks for a signed URL and opens it.
  fireEvent.click(screen.getByText('CSV'))
  await vi.waitFor(() => expect(callPlugin).toHaveBeenLastCalledWith({ url: '/api/v1/signed' }))
  expect(screen.queryByRole('alert')).toBeNull()
})
