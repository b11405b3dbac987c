import { QueryClientProvider } from '@tanstack/react-query'
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { useState } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import type { PhotoReadings } from '../../../contract/documents.ts'
import { mockPictures } from '../../testing/pictures.ts'
import { mockServer, refusal, signIn } from '../../testing/server.ts'
import { queryCache } from '../connection/queryCache.ts'
import { useSession } from '../connection/session.ts'
import { ImeiField, SearchBox } from '../kit/index.ts'
import { switchLanguage } from '../text/translator.ts'

// Only a real browser can read barcodes from a photo (see the journeys). Here, the file's name lists the codes in the photo.
vi.mock('./decode.ts', () => ({
  decodeImageFile: async ({ name }: File) => {
    if (name === 'broken') throw new Error('The source image could not be decoded')
    return name.split(',').filter(Boolean)
  },
}))
const photo = (...codes: string[]) => new File([], codes.join())

beforeEach(() => {
  act(() => switchLanguage('en'))
  queryCache.clear()
  signIn()
})

const [first, second] = ['356938035643809', '490154203237518'] as const

function PhoneForm({ exclude }: { exclude: string }) {
  const [imei, setImei] = useState('')
  return <ImeiField label="dview.imei1" value={imei} onChange={setImei} exclude={exclude} />
}
function List() {
  const [search, setSearch] = useState('')
  return <SearchBox value={search} onChange={setSearch} placeholder="common.search" scan />
}

async function choosePhoto(
  on: 'form' | 'list',
  file: File,
  {
    exclude = '',
    canRead = false,
    read,
  }: { exclude?: string; canRead?: boolean; read?: PhotoReadings['imei'] } = {},
) {
  mockPictures()
  mockServer({
    'GET /ai/status': { configured: canRead, used_today: 0, limit: 9 },
    'POST /ai/read-photo': read ?? refusal(422, 'ai_failed'),
  })
  render(
    <QueryClientProvider client={queryCache}>
      {on === 'form' ? <PhoneForm exclude={exclude} /> : <List />}
    </QueryClientProvider>,
  )
  await waitFor(() => expect(queryCache.isFetching()).toBe(0))
  fireEvent.change(screen.getByTestId('scan-photo'), { target: { files: [file] } })
  return screen.getByRole('textbox') as HTMLInputElement
}

test.each([
  { rule: 'fills in the IMEI of a photo', on: 'form', file: photo(first), value: first },
  {
    rule: "skips the other field's IMEI",
    on: 'form',
    file: photo(first, second),
    exclude: first,
    value: second,
  },
  {
    rule: "takes a shop's own barcode into a search",
    on: 'list',
    file: photo('VQ000123'),
    value: 'VQ000123',
  },
  {
    rule: 'asks the server about a photo without a readable barcode',
    on: 'form',
    file: photo(),
    canRead: true,
    read: { imei1: '', imei2: second },
    value: second,
  },
] as const)('the scan button $rule', async ({ on, file, value, ...server }) => {
  const field = await choosePhoto(on, file, server)
  await waitFor(() => expect(field.value).toBe(value))
  expect(screen.queryByRole('dialog')).toBeNull()
})

test('a photo with two IMEIs asks the user which IMEI to use', async () => {
  const field = await choosePhoto('form', photo(first, second))
  await screen.findByText('Which IMEI?')
  fireEvent.click(screen.getByText(second))
  expect(field.value).toBe(second)
  expect(screen.queryByRole('dialog')).toBeNull()
})

test.each([
  { problem: 'its file can’t be decoded', file: photo('broken') },
  { problem: 'it shows only the other field’s IMEI', file: photo(first), exclude: first },
  { problem: 'the server finds no other IMEI either', file: photo(first), exclude: first, canRead: true },
])('a photo can be taken again if $problem', async ({ file, ...server }) => {
  await choosePhoto('form', file, server)
  const again = await screen.findByText('Take the photo again')
  const chooser = vi.spyOn(screen.getByTestId('scan-photo'), 'click')
  fireEvent.click(again)
  expect(chooser).toHaveBeenCalled()
  expect(screen.queryByRole('dialog')).toBeNull()
})

test('in a shop that sells no phones, a photo isn’t searched for an IMEI, and the error doesn’t mention IMEIs', async () => {
  useSession.setState(({ me }) => ({ me: { ...me!, plan: { modules: ['no_mobiles', 'laptops'] } } }))
  await choosePhoto('list', photo(), { canRead: true, read: { imei1: first, imei2: '' } })
  expect((await screen.findByRole('dialog')).textContent).not.toMatch(/IMEI|#06#|serial/)
})

test('a search is cleared with one tap', async () => {
  render(
    <QueryClientProvider client={queryCache}>
      <List />
    </QueryClientProvider>,
  )
  expect(screen.queryByTestId('search-clear')).toBeNull()
  const field = screen.getByRole('textbox') as HTMLInputElement
  fireEvent.change(field, { target: { value: 'redmi' } })
  fireEvent.click(screen.getByLabelText('Clear the search'))
  expect(field.value).toBe('')
})
