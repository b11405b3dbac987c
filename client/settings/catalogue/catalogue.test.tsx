/*
 * Tests the catalogue page by operating it like a user and comparing the write requests that reach
 * a mock server. Before each test, fresh answers are set up and the page is opened on the list of
 * brands. One entry is built-in and one belongs to the shop, so the tests can tell apart what may
 * be changed. The cases cover adding to each list, a rejected model name, and renaming and
 * deleting.
 */
import { fireEvent, screen, waitFor, within } from '@testing-library/react'
import { beforeEach, expect, test } from 'vitest'
import { CatalogueBrand } from '../../../contract/catalogue.ts'
import { aRecord } from '../../testing/blank.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { type MockAnswers, type MockRequest, mockServer, refusal } from '../../testing/server.ts'
import { CataloguePage } from './CataloguePage.tsx'

const brands = [
  aRecord(CatalogueBrand, { id: 'apple', name: 'Apple', is_global: true }),
  aRecord(CatalogueBrand, { id: 'own', name: 'Sparx' }),
]
/**
 * Tests add entries to this object after the page has opened. `beforeEach` builds a new one, so a
 * refusal from one test doesn't reach the next.
 */
let answers: MockAnswers
let requests: MockRequest[]
beforeEach(async () => {
  answers = {
    'GET /catalogue/brands': brands,
    'GET /catalogue/storages': [{ id: 'big', name: '3TB', is_global: false }],
  }
  requests = mockServer(answers)
  await openScreen(<CataloguePage />)
})
/**
 * Takes the last match, because the confirmation dialog has a "Delete" button as well as the row.
 * An open dialog's button comes later in the document and wins.
 */
const button = (name: string) => screen.getAllByRole<HTMLButtonElement>('button', { name }).at(-1)!
const press = (name: string) => tap(button(name))
const field = () => screen.getByRole<HTMLInputElement>('textbox')
/**
 * Reading requests are left out, so the tests can compare the complete list of writes. An
 * unexpected extra write makes them fail.
 */
const listWrites = () =>
  requests.filter(({ method }) => method !== 'GET').map(({ method, path, body }) => [method, path, body])

test.each([
  { list: ['Brands'], wrong: '   ', typed: ' Dcode ', kind: 'brands', body: { name: 'Dcode' } },
  {
    list: ['Models', 'Apple'],
    wrong: '',
    typed: 'Fold',
    kind: 'models',
    body: { name: 'Fold', brand_id: 'apple' },
  },
  {
    list: ['Storage'],
    wrong: '128 gb big',
    typed: '1.5 tb',
    kind: 'storages',
    body: { name: '1.5TB', gigabytes: 1536 },
  },
  { list: ['Colours'], wrong: ' ', typed: 'Mehndi', kind: 'colours', body: { name: 'Mehndi' } },
])('"$typed" can be added to the $kind, but "$wrong" can’t', async ({ list, wrong, typed, kind, body }) => {
  for (const name of [...list, 'New']) await press(name)
  typeText(field(), wrong)
  // Enter must not get round the disabled button. The single write expected at the end also proves
  // that this key press sent nothing.
  fireEvent.keyDown(field(), { key: 'Enter' })
  expect(button('Save').disabled).toBe(true)
  typeText(field(), typed)
  fireEvent.keyDown(field(), { key: 'Enter' })
  // The field closes once the entry has been added, so its disappearance shows that the request is
  // done.
  await waitFor(() => expect(screen.queryByRole('textbox')).toBeNull())
  expect(listWrites()).toEqual([['POST', `/api/v1/catalogue/${kind}`, body]])
})

test('a new model needs a selected brand, and a rejected name stays in its field until the brand changes', async () => {
  answers['POST /catalogue/models'] = refusal(422, 'validation')
  await press('Models')
  // Ignores matches inside elements with the status role, so that only the visible note in the
  // list counts.
  const findEmptyNote = () => screen.queryByText('Nothing found', { ignore: '[role=status] *' })
  expect([screen.queryByText('New'), findEmptyNote()]).toEqual([null, null])
  // Visits the brands in between: "New" can be pressed afterwards only if Apple is still the
  // selected brand.
  for (const name of ['Apple', 'Brands', 'Models', 'New']) await press(name)
  expect(findEmptyNote()).toBeTruthy()
  typeText(field(), 'Fold')
  await press('Save')
  expect([(await screen.findByRole('alert')).textContent, field().value]).toEqual([
    'English validation',
    'Fold',
  ])
  // Another brand mounts the add field anew, which removes both the typed name and the error.
  await press('Sparx')
  expect([screen.queryByRole('textbox'), screen.queryByRole('alert')]).toEqual([null, null])
})

test('only the shop’s own entries can be renamed or deleted, and deleting an entry in use shows an error', async () => {
  answers['DELETE /catalogue/brands/:id'] = refusal(409, 'in_use')
  expect(screen.getAllByRole('button', { name: 'Delete' })).toHaveLength(1)
  // The first press opens the dialog from Sparx's row, and the second confirms it there.
  await press('Delete')
  await press('Delete')
  expect((await within(screen.getByRole('dialog')).findByRole('alert')).textContent).toBe('English in_use')
  for (const name of ['Close', 'Storage', 'Rename']) await press(name)
  typeText(field(), '4tb')
  await press('Save')
  // The refused deletion is listed as well, because it was sent. For "4tb" the body holds 4 × 1024
  // = 4096 gigabytes.
  expect(listWrites()).toEqual([
    ['DELETE', '/api/v1/catalogue/brands/own', undefined],
    ['PATCH', '/api/v1/catalogue/storages/big', { name: '4TB', gigabytes: 4096 }],
  ])
})
