/*
 * Renders the device form, and in the last test the form for locked phones, against a mocked
 * server, then checks what reaches `onSave` and when the submit button is disabled. All tests but
 * the last go through `openForm`, which merges the line, the server answers and the props of a
 * case with shared defaults. It returns the recorded requests and `saved`, which presses the
 * submit button and reads the line that `onSave` received last. Queries starting with `get` throw
 * if nothing matches, so a bare `screen.getByText(...)` is an assertion too.
 */
import { cleanup, screen, waitFor, within } from '@testing-library/react'
import type { ComponentProps } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Device } from '../../../contract/stock/devices.ts'
import type { DeviceStatus } from '../../../contract/stock/values.ts'
import { installScanListener } from '../../foundation/scan/scanner.ts'
import { aRecord } from '../../testing/blank.ts'
import { scan } from '../../testing/scan.ts'
import { isDisabled, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { type MockAnswers, mockServer } from '../../testing/server.ts'
import { DeviceForm } from './DeviceForm.tsx'
import { LockedPhoneForm } from './LockedPhoneForm.tsx'
import { blankDeviceLine, type DeviceFormLine } from './line.ts'

/**
 * Both numbers have 15 digits and a correct check digit. For the first, the Luhn sum is 70, a
 * multiple of 10, so a case that blocks saving does so for its own reason and not because of a
 * malformed number.
 */
const [imei, second] = ['356938035643809', '490154203237518']
/**
 * The id equals the name, so that expected values such as `colour_id: 'Gold'` can be read without
 * a lookup table.
 */
const aCatalogueEntry = (name: string) => ({ id: name, name, is_global: true })
const catalogue: MockAnswers = {
  'GET /catalogue/brands': ['Samsung', 'Apple'].map((name) => ({
    ...aCatalogueEntry(name),
    name_ur: null,
    model_count: 2,
  })),
  'GET /catalogue/models': ['A15', 'A25'].map((name) => ({ ...aCatalogueEntry(name), brand_id: 'Samsung' })),
  'GET /catalogue/colours': [{ ...aCatalogueEntry('Black'), name_ur: null }],
}
/**
 * The defaults are complete enough to be saved as they are, so a case states only what differs.
 * `more` is spread last and can therefore also empty a field, as `imei1: ''` does.
 */
const aLine = (more: Partial<DeviceFormLine> = {}): DeviceFormLine => ({
  ...blankDeviceLine(imei, 'walk_in'),
  brand_id: 'Samsung',
  model_id: 'A15',
  model_name: 'A15',
  cost: '1500',
  ...more,
})
/**
 * The id `unit` matters: the form ignores this answer if the edited line has the same `unit_id`.
 */
const anImeiLookup = (status: DeviceStatus) => ({
  found: true,
  luhn_ok: true,
  times_bought: 1,
  device: aRecord(Device, { id: 'unit', status }),
})

async function openForm(
  line: Partial<DeviceFormLine>,
  answers: MockAnswers = {},
  props: Partial<ComponentProps<typeof DeviceForm>> = {},
) {
  // The mock must be in place before the form renders, because the form asks for the catalogue and
  // the IMEI on its own. An answer of the case replaces a catalogue answer with the same key.
  const requests = mockServer({ ...catalogue, ...answers })
  const onSave = vi.fn()
  await openScreen(<DeviceForm initialLine={aLine(line)} onSave={onSave} {...props} />)
  // The result is `undefined` if nothing was ever saved. After one successful save, a blocked one
  // returns the earlier line again, so `undefined` proves a block only before the first save.
  const saved = async (): Promise<DeviceFormLine> => {
    await tap(findSubmitButton())
    return onSave.mock.lastCall?.[0]
  }
  return { requests, saved }
}
/**
 * The text may sit in an element inside the button, so the search climbs from there to the button
 * itself.
 */
const button = (name: string | RegExp) =>
  screen.getByText(name, { selector: 'button, button *' }).closest('button')!
/**
 * Relies on the save bar coming last in the form. The button is looked up again at each call, so
 * that no stale element is checked after a render.
 */
const findSubmitButton = () => [...document.querySelectorAll('button')].at(-1)!
/**
 * A string has to match the whole label, so `IMEI` doesn't also find `Next IMEI`.
 */
const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label, { selector: 'input' })

// A sold unit may come back to the shop, but one used for parts may not. A unit in stock blocks
// its number for other units only: with `unit_id: 'unit'` the lookup finds the edited unit itself,
// and the answer is dropped.
test.each([
  { status: 'sold', line: 'a new unit', unit_id: undefined, isHeld: false },
  { status: 'used_for_parts', line: 'a new unit', unit_id: undefined, isHeld: true },
  { status: 'in_stock', line: 'another unit', unit_id: 'another', isHeld: true },
  { status: 'in_stock', line: 'the same unit', unit_id: 'unit', isHeld: false },
] as const)(
  'an IMEI of a unit with status $status blocks saving $line: $isHeld',
  async ({ status, unit_id, isHeld }) => {
    await openForm(
      { unit_id },
      { 'GET /devices/imei/:number': anImeiLookup(status) },
      { isExistingLine: true },
    )
    expect(isDisabled(findSubmitButton())).toBe(isHeld)
  },
)

test('the history of a phone that the shop buys back opens in a new tab, and the form keeps its input', async () => {
  const openTab = vi.spyOn(window, 'open').mockReturnValue(null)
  // Registered before the form opens, so that `window.open` is restored even if an assertion
  // fails.
  onTestFinished(() => openTab.mockRestore())
  await openForm({ cost: '38000' }, { 'GET /devices/imei/:number': anImeiLookup('sold') })
  await tap(await screen.findByText('Open its history'))
  expect(openTab.mock.lastCall?.slice(0, 2)).toEqual(['/stock/unit', '_blank'])
  screen.getByDisplayValue('38,000')
})

test('a unit can be saved without an IMEI only if it had none before, and never with an incomplete IMEI', async () => {
  const { saved } = await openForm({ unit_id: 'unit', imei1: '' }, {}, { isExistingLine: true })
  expect(await saved()).toMatchObject({ imei1: '' })
  // Dropping the first digit leaves 14, which is neither empty nor a complete IMEI.
  typeText(field('IMEI'), imei.slice(1))
  expect(isDisabled(findSubmitButton())).toBe(true)
  // Without this, both forms would be in the document and `field('IMEI')` would find two inputs.
  cleanup()
  await openForm({ unit_id: 'other' }, {}, { isExistingLine: true })
  typeText(field('IMEI'), '')
  expect(isDisabled(findSubmitButton())).toBe(true)
})

test('an IMEI in Urdu digits is converted, and a wrong check digit only shows a warning', async () => {
  const { requests, saved } = await openForm(
    { imei1: '۳۵۶۹ 3803 5643 800' },
    { 'GET /devices/imei/:number': { found: false, luhn_ok: false, times_bought: 0, device: null } },
  )
  screen.getByText('IMEI check digit is wrong, re-check')
  // The form converts the number while it renders, before a lookup is sent, so the raw text never
  // appears in a request.
  expect(requests.flatMap(({ params }) => params.number ?? [])).toEqual(['356938035643800'])
  expect((await saved()).imei1).toBe('356938035643800')
})

test('choosing another model replaces details from the model library, but keeps the user’s own input', async () => {
  const { saved } = await openForm(
    { specs: { os: 'mine' } },
    {
      'GET /devices/model-specs/:id': ({ params }) =>
        params.id === 'A15'
          ? { model_number: 'SM-A155', ram_gb: 4, specs: { os: 'Android', nfc: true } }
          : { model_number: null, ram_gb: 8, specs: null },
    },
  )
  // The details arrive after the first render. Saving before this note appears could return the
  // line without them.
  await screen.findByText('Filled from your model library')
  expect(await saved()).toMatchObject({
    model_number: 'SM-A155',
    ram_gb: '4',
    specs: { os: 'mine', nfc: true },
  })

  await tap(button('A15'))
  await tap(button('A25'))
  // The RAM changes from 4 to 8 only when the answer for the A25 is in, so this is the signal that
  // the details were replaced.
  await waitFor(() => expect(field('RAM (GB)').value).toBe('8'))
  const { model_number, specs } = await saved()
  // `toEqual` is needed here: `toMatchObject` would overlook an `nfc: true` left over from the
  // A15. The user's own `os` stays, although the A25 has no specs.
  expect({ model_number, specs }).toEqual({ model_number: '', specs: { os: 'mine' } })
})

test('a unit can’t be saved while a new colour is typed but not added', async () => {
  const { saved } = await openForm({}, { 'POST /catalogue/colours': aCatalogueEntry('Gold') })
  await tap(button('New colour'))
  typeText(field('New colour'), 'Gold')
  expect(await saved()).toBeUndefined()
  // Adding the colour sends the POST request, and the id in its answer becomes the `colour_id` of
  // the line.
  await tap(button('Save'))
  expect(await saved()).toMatchObject({ colour_id: 'Gold' })
})

test('several units can’t be saved together while one IMEI is a duplicate or already in stock', async () => {
  const { saved } = await openForm(
    {},
    {
      'GET /devices/imei/:number': ({ params }) =>
        params.number === second ? anImeiLookup('in_repair') : undefined,
    },
    { allowsFurtherUnits: true },
  )
  await tap(screen.getByRole('switch'))
  const add = async (number: string) => {
    typeText(field('Next IMEI'), number)
    // The button for adding lies outside the direct parent of the input. Two levels up, the search
    // covers this field's button but no other button of the form.
    await tap(within(field('Next IMEI').parentElement!.parentElement!).getByRole('button'))
  }
  // This is the line's own IMEI, so it is rejected and stays in the input. The text left there is
  // enough to block saving.
  await add(imei)
  screen.getByText('This number is already in the list')
  expect(isDisabled(findSubmitButton())).toBe(true)

  // This number is accepted into the list at first, and is marked as in stock once the server has
  // answered.
  await add(second)
  await screen.findByText('Already in stock')
  expect(isDisabled(findSubmitButton())).toBe(true)

  await tap(screen.getByLabelText('Remove'))
  await add('356938035643817')
  // The line's own unit counts too: 2 units at 1,500 each make 3,000.
  screen.getByText('2 pieces · Rs. 3,000 in all')
  expect((await saved()).extra_ids).toEqual(['356938035643817'])
})

test('an IMEI that is already on another line shows an error, and blocks saving', async () => {
  const others = [aLine({ imei1: '356938035643817', imei2: second })]
  await openForm({ imei1: '356938035643817' }, {}, { allowsFurtherUnits: true, otherLines: others })
  screen.getByText('This number is already in the list')
  expect(isDisabled(findSubmitButton())).toBe(true)
  typeText(field('IMEI'), imei)
  expect(isDisabled(findSubmitButton())).toBe(false)
  await tap(screen.getByRole('switch'))
  // The other line has this number as its second IMEI, which counts as a duplicate just like the
  // first.
  typeText(field('Next IMEI'), second)
  await tap(within(field('Next IMEI').parentElement!.parentElement!).getByRole('button'))
  screen.getByText('This number is already in the list')
})

// The content of the code decides the field, not the cursor. A second valid IMEI goes to `imei2`,
// and 13 digits can't be an IMEI, so they become the manufacturer code. Where `cost: '1500'` is
// expected, the scanned characters must not remain in the price.
test.each<{ cursor: string; code: string; line: Partial<DeviceFormLine>; becomes: Partial<DeviceFormLine> }>([
  { cursor: 'Cost price', code: second, line: {}, becomes: { imei2: second, cost: '1500' } },
  {
    cursor: 'IMEI',
    code: '8806095368795',
    line: {},
    becomes: { imei1: imei, manufacturer_code: '8806095368795' },
  },
  {
    cursor: 'Serial number',
    code: 'c02xk1abjgh5',
    line: { category: 'laptop' },
    becomes: { serial: 'C02XK1ABJGH5' },
  },
  {
    cursor: 'Cost price',
    code: 'BBBB2222',
    line: { category: 'laptop', extra_ids: ['AAAA1111'] },
    becomes: { extra_ids: ['AAAA1111', 'BBBB2222'], cost: '1500' },
  },
])(
  '$code, scanned with the cursor in $cursor, goes into the matching field: $becomes',
  async ({ cursor, code, line, becomes }) => {
    onTestFinished(installScanListener())
    const { saved } = await openForm(line, {}, { allowsFurtherUnits: true })
    const input = field(cursor)
    input.focus()
    // A scanner types like a keyboard into the focused input. `typeText` sets the whole value, so
    // each key is appended to what is there.
    await scan(code, input, (key) => typeText(input, input.value + key))
    expect(await saved()).toMatchObject(becomes)
  },
)

test('a used tablet can be bought only if its locks were checked and none is still on', async () => {
  await openForm({ category: 'tablet', serial: 'R58X1234' })
  expect(isDisabled(findSubmitButton())).toBe(true)
  await tap(screen.getAllByText('N/A')[3]!)
  expect(isDisabled(findSubmitButton())).toBe(false)
  await tap(screen.getAllByText('Still on')[0]!)
  // `getByRole` needs exactly one match. The switch for further units isn't rendered here, because
  // `allowsFurtherUnits` is off.
  await tap(screen.getByRole('switch'))
  screen.getByText('A lock is still on — do not buy until it is removed')
  expect(isDisabled(findSubmitButton())).toBe(true)
})

test('the PTA answer "Blocked" only shows a warning, and "Non-PTA" changes the unit’s PTA status', async () => {
  const { requests, saved } = await openForm({})
  const answer = async (result: string) => {
    await tap(button('PTA check'))
    // Searches only the dialog, so that the same words elsewhere in the form can't be tapped
    // instead.
    await tap(within(screen.getByRole('dialog')).getByText(result))
  }
  await answer('Blocked')
  screen.getByText(/this IMEI is blocked/)
  expect((await saved()).pta_status).toBe('pta_approved')
  await answer('Non-PTA')
  expect(screen.queryByText(/this IMEI is blocked/)).toBeNull()
  expect((await saved()).pta_status).toBe('non_pta')
  // The answers change only the line in the form. Nothing is sent to the server for them.
  expect(requests.filter(({ method }) => method !== 'GET')).toEqual([])
})

test('the promised date of a missing charger is kept if the user taps another choice by mistake', async () => {
  const { saved } = await openForm({})
  await tap(screen.getByLabelText('Charger: Later'))
  typeText(field('When will they give it?'), '2099-01-05')
  // "Got it" is the mistake and the second "Later" corrects it. The date must then be back without
  // being typed again.
  for (const choice of ['Charger: Got it', 'Charger: Later', 'Box: Got it'])
    await tap(screen.getByLabelText(choice))
  expect((await saved()).accessories).toEqual([
    { kind: 'charger', came_with: false, pending_from: 'vendor', expected_at: '2099-01-05' },
    { kind: 'box', came_with: true, pending_from: 'none' },
  ])
})

test('a locked phone can be saved without an IMEI, and has no warranty or PTA status', async () => {
  mockServer(catalogue)
  const onSave = vi.fn()
  await openScreen(<LockedPhoneForm initialLine={blankDeviceLine()} onSave={onSave} />)
  // The mock lists Samsung first, so this also checks that the form doesn't simply keep the
  // server's order.
  expect(screen.getAllByText(/^(Apple|Samsung)$/).map((chip) => chip.textContent)).toEqual([
    'Apple',
    'Samsung',
  ])
  await tap(button('Samsung'))
  await tap(button('A25'))
  typeText(field('Cost price'), '9000')
  await tap(findSubmitButton())
  // The test never enters the lock type, condition, PTA status or warranty, so these values come
  // from the form itself.
  expect(onSave.mock.lastCall![0]).toMatchObject({
    lock_type: 'icloud',
    imei1: '',
    condition: 'used',
    pta_status: 'unknown',
    warranty_months: '0',
  })
})
