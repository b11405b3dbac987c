import { act, createEvent, fireEvent, render, screen, within } from '@testing-library/react'
import { type ReactNode, useRef, useState } from 'react'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { amountSpellings, countSpellings, phoneSpellings } from '../../../contract/typed/spellings.ts'
import { ApiError } from '../connection/requests.ts'
import { switchLanguage } from '../text/translator.ts'
import { ignoreRepeatedEnter } from './enter.ts'
import {
  AmountField,
  BottomSheet,
  Button,
  CnicField,
  DataTable,
  ErrorNote,
  HelpButton,
  IgnoreEarlyTaps,
  isSheetOpen,
  LabelledInput,
  LoadState,
  MarkSheetFilledIn,
  MoneyAmount,
  NumberField,
  onEnter,
  PhoneField,
  SearchBox,
  SegmentedChoice,
  StepsBar,
} from './index.ts'
import { blockTapsBriefly, ignoreDoubleTaps } from './sheetStack.ts'

beforeEach(() => act(() => switchLanguage('en')))

function SheetPage({ children }: { children?: ReactNode }) {
  const [open, setOpen] = useState(false)
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        open
      </button>
      <BottomSheet open={open} onClose={() => setOpen(false)} title="common.save">
        <LabelledInput label="common.amount" />
        <SegmentedChoice options={[{ value: 1, text: 'common.all' }]} value={0} onChange={() => {}} />
        <button type="button">plain</button>
        {children}
      </BottomSheet>
    </>
  )
}

const recordValue = vi.fn()
function PhoneForm({ from = '' }) {
  const [value, setValue] = useState(from)
  recordValue(value)
  return <PhoneField label="party.phone" value={value} onChange={setValue} />
}

function AmountForm({ onEnter: enter }: { onEnter?: () => void }) {
  const [amount, setAmount] = useState('45000')
  recordValue(amount)
  return (
    <AmountField
      label="common.amount"
      value={amount}
      onChange={setAmount}
      onKeyDown={enter && onEnter(enter)}
    />
  )
}

function CnicForm() {
  const [value, setValue] = useState('35202-1234567-1')
  return <CnicField label="party.cnic" value={value} onChange={setValue} />
}

function Wizard() {
  const [step, setStep] = useState(0)
  return (
    <>
      <StepsBar steps={['common.paid', 'common.total']} current={step} />
      <Button type="button" text="common.next" onClick={() => setStep(1)} />
    </>
  )
}

function RowsToDelete() {
  const [rows, setRows] = useState(['Ali', 'Bilal', 'Chand'])
  const [open, setOpen] = useState<string>()
  const remove = () => {
    setRows(rows.filter((row) => row !== open))
    setOpen(undefined)
  }
  return (
    <>
      {rows.map((row) => (
        <div key={row}>
          {row}
          <Button type="button" text="crud.delete" onClick={() => setOpen(row)} />
        </div>
      ))}
      <button type="button" data-default-button="">
        New
      </button>
      <BottomSheet open={open !== undefined} onClose={() => setOpen(undefined)} title="crud.delete">
        <button type="button" onClick={remove}>
          Sure
        </button>
      </BottomSheet>
    </>
  )
}

describe('a sheet', () => {
  afterEach(() => vi.useRealTimers())

  const openSheet = (children?: ReactNode) => {
    render(<SheetPage>{children}</SheetPage>)
    const opener = screen.getByText('open')
    opener.focus()
    fireEvent.click(opener)
    return opener
  }
  const tapBeside = () => fireEvent.click(screen.getAllByTestId('sheet-backdrop').at(-1)!)

  test.each([
    ['nothing in the sheet was touched', false, () => {}],
    ['a plain button was pressed', false, () => fireEvent.click(screen.getByText('plain'))],
    [
      'a digit was typed',
      true,
      () => fireEvent.input(screen.getByLabelText('Amount'), { target: { value: '5' } }),
    ],
    ['a field was tapped', true, () => fireEvent.click(screen.getByLabelText('Amount'))],
    ['an option was tapped', true, () => fireEvent.click(screen.getByText('All'))],
  ])('stays open after a tap outside, if %s: %s', (_, stays, act) => {
    openSheet()
    act()
    tapBeside()
    expect(isSheetOpen()).toBe(stays)
    expect(Boolean(screen.queryByTestId('sheet-keep'))).toBe(stays)
  })

  test('stays open after a tap outside if the app has filled in its fields', () => {
    openSheet(<MarkSheetFilledIn isFilledIn />)
    tapBeside()
    expect(isSheetOpen()).toBe(true)
  })

  test('that has deleted the row from which it was opened moves the focus to the next row', () => {
    render(<RowsToDelete />)
    const opener = screen.getAllByRole('button', { name: 'Delete' })[1]!
    opener.focus()
    fireEvent.click(opener)
    fireEvent.click(screen.getByText('Sure'))
    expect(document.activeElement?.textContent).toMatch(/^Chand/)
  })

  test('explains for a moment why it stays open, and can be closed with its button', () => {
    vi.useFakeTimers()
    const opener = openSheet()
    fireEvent.click(screen.getByLabelText('Amount'))
    tapBeside()
    act(() => vi.advanceTimersByTime(2000))
    tapBeside()
    screen.getByTestId('sheet-keep')
    act(() => vi.advanceTimersByTime(500))
    expect(screen.queryByTestId('sheet-keep')).toBeNull()

    fireEvent.click(screen.getByRole('button', { name: 'Close' }))
    expect(isSheetOpen()).toBe(false)
    expect(document.activeElement).toBe(opener)
    fireEvent.click(opener)
    tapBeside()
    expect(isSheetOpen()).toBe(false)
  })

  test('is inert while another sheet covers it, and Escape closes only the topmost sheet', () => {
    const opener = openSheet(<HelpButton term="common.amount" />)
    fireEvent.click(screen.getByRole('button', { name: 'What is this?' }))
    const [form, help] = screen.getAllByRole('dialog')
    expect([opener, form, help].map((element) => Boolean(element!.closest('[inert]')))).toEqual([
      true,
      true,
      false,
    ])

    fireEvent.keyDown(document.activeElement!, { key: 'Escape' })
    expect(screen.getAllByRole('dialog')).toEqual([form])
    expect(form!.closest('[inert]')).toBeNull()
    fireEvent.keyDown(window, { key: 'Escape' })
    expect(isSheetOpen()).toBe(false)
    expect(opener.closest('[inert]')).toBeNull()
  })

  test('lies under its inner sheet if both open at the same time', () => {
    openSheet(<BottomSheet open onClose={() => {}} title="common.edit" />)
    const isInert = (name: string) => Boolean(screen.getByRole('dialog', { name }).closest('[inert]'))
    expect([isInert('Save'), isInert('Edit')]).toEqual([true, false])
    expect(document.activeElement).toBe(screen.getByRole('dialog', { name: 'Edit' }))
  })

  test('closes on Android’s "back" instead of the page, the topmost sheet first', () => {
    const watchers = new Set<{ onclose: () => void }>()
    class CloseWatcher {
      onclose = () => {}
      constructor() {
        watchers.add(this)
      }
      destroy = () => watchers.delete(this)
    }
    vi.stubGlobal('CloseWatcher', CloseWatcher)
    const goBack = () => {
      const [watcher] = watchers
      watchers.clear()
      act(() => watcher!.onclose())
    }
    openSheet(<HelpButton term="common.amount" />)
    fireEvent.click(screen.getByRole('button', { name: 'What is this?' }))
    goBack()
    expect(screen.getAllByRole('dialog')).toHaveLength(1)
    goBack()
    expect(isSheetOpen()).toBe(false)
    expect(watchers.size).toBe(0)
    vi.unstubAllGlobals()
  })
})

describe('a help note', () => {
  test('opens in the language chosen last, without triggering the row around its button', async () => {
    const rowTapped = vi.fn()
    render(
      // biome-ignore lint/a11y: stands for any row that can be tapped.
      <div onClick={rowTapped}>
        <HelpButton term="common.amount" />
        <HelpButton term="common.phone" />
        {/* @ts-expect-error: the type check refuses a term without a note. */}
        <HelpButton term="nobody.wrote.this" />
      </div>,
    )
    const [amount, phone, unwritten] = screen.getAllByRole('button', { name: 'What is this?' })

    fireEvent.click(amount!)
    await screen.findByText(/Type only the number/)
    fireEvent.click(screen.getByText('Roman'))
    await screen.findByText(/Sirf number likhein/)
    fireEvent.click(screen.getByRole('button', { name: 'Close' }))

    fireEvent.click(phone!)
    const note = within(screen.getByTestId('help-sheet'))
    expect(note.getByText('Misaal')).toBeTruthy()
    expect(rowTapped).not.toHaveBeenCalled()
    fireEvent.click(screen.getByRole('button', { name: 'Close' }))

    fireEvent.click(unwritten!)
    screen.getByText('help.nobody.wrote.this.title')
  })
})

describe('the phone field', () => {
  const field = () => screen.getByLabelText<HTMLInputElement>('Mobile number')
  const type = (text: string) => fireEvent.change(field(), { target: { value: text } })
  const choose = (iso: string) =>
    fireEvent.change(screen.getByLabelText('Country'), { target: { value: iso } })
  const code = () => screen.getByTestId('phone-dial').textContent

  test.each([
    ['0300-1234567', '03001234567', '3001234567', '+92'],
    ['۰۳۰۰۱۲۳۴۵۶۷', '03001234567', '3001234567', '+92'],
    ['30012345678', '03001234567', '3001234567', '+92'],
    ['+971 50 123 4567', '+971501234567', '501234567', '+971'],
    ['0044 07911 123456', '+447911123456', '7911123456', '+44'],
    ['+92 300 1234567', '03001234567', '3001234567', '+92'],
    // Without a known country code, the digits belong to the chosen country, and are marked if they are no number there.
    ['+0300 1234567', '03001234567', '3001234567', '+92'],
    ['+999 123', '0999123', '999123', '+92'],
  ])('accepts %s', (text, value, shown, dial) => {
    render(<PhoneForm />)
    type(text)
    expect(recordValue).toHaveBeenLastCalledWith(value)
    expect([field().value, code()]).toEqual([shown, dial])
  })

  test('cuts the number to the length of the chosen country, and distinguishes Canada from the United States', () => {
    render(<PhoneForm from="03001234567" />)
    choose('AE')
    expect(recordValue).toHaveBeenLastCalledWith('+971300123456')
    choose('CA')
    type('416 555 0123')
    expect(recordValue).toHaveBeenLastCalledWith('+14165550123')
    expect(screen.getByTestId('phone-country-hint').textContent).toBe('Canada · e.g. +1 416 555 0123')
  })

  test('shows a new number that the form sets', () => {
    const show = (value: string) => <PhoneField label="party.phone" value={value} onChange={() => {}} />
    const { rerender } = render(show(''))
    rerender(show('+447911123456'))
    expect([field().value, code()]).toEqual(['7911123456', '+44'])
  })

  test('shows a validation error for a number that is too short or too long, but none while it is empty', () => {
    render(<PhoneForm />)
    const message = () => screen.queryByText(/Enter a 10-digit/)
    fireEvent.blur(field())
    expect(message()).toBeNull()
    type('300')
    expect(message()).not.toBeNull()
    type('3001234567')
    expect(message()).toBeNull()
    // A digit typed twice would give another number that looks valid, so the field warns about it.
    type('30001234567')
    screen.getByText(/^That was a digit too many/)
    type('3001234567')
    expect(screen.queryByText(/too many/)).toBeNull()
  })
})

test('the CNIC field keeps the caret in place when a digit in the middle is deleted', () => {
  render(<CnicForm />)
  const field = screen.getByLabelText<HTMLInputElement>('CNIC')
  // The 7th digit is deleted: the dashes move, but the caret stays after the 6th digit.
  fireEvent.change(field, { target: { value: '35202-134567-1', selectionStart: 7, selectionEnd: 7 } })
  expect([field.value, field.selectionStart]).toEqual(['35202-1345671', 7])
})

/** Focuses a field and types a text into it, one character at a time. */
function typeInto(field: HTMLInputElement, text: string) {
  act(() => field.focus())
  for (let end = 0; end <= text.length; end++)
    fireEvent.change(field, { target: { value: text.slice(0, end) } })
}

describe('an amount', () => {
  const field = () => screen.getByLabelText<HTMLInputElement>('Amount')
  const shownAs = (rupees: number) => rupees.toLocaleString('en-US')

  test.each(amountSpellings)(
    'typed as %s isn’t reformatted during typing, and is read as %s',
    (text, rupees) => {
      render(<AmountForm />)
      typeInto(field(), text)
      expect(field().value).toBe(text)
      const reading = screen.queryByTestId('read-as')?.textContent ?? field().value
      if (rupees !== undefined) expect(reading).toBe(shownAs(rupees))
      fireEvent.blur(field())
      expect(field().value).toBe(rupees === undefined ? text : shownAs(rupees))
      expect(field().validity.valid).toBe(rupees !== undefined)
      expect(screen.queryByText(/^Not clear/) === null).toBe(rupees !== undefined)
      expect(Number(recordValue.mock.lastCall![0])).toBe(rupees ?? Number.NaN)
    },
  )

  test('that is ambiguous shows a validation error, and neither Enter nor a button continues', () => {
    const goOn = vi.fn()
    const page = (
      <>
        <AmountForm onEnter={goOn} />
        <Button type="button" text="common.next" onClick={goOn} />
      </>
    )
    render(page)
    typeInto(field(), '25.000')
    expect(screen.queryByText(/^Not clear/)).toBeNull()
    fireEvent.keyDown(field(), { key: 'Enter' })
    screen.getByText(/^Not clear/)
    typeInto(field(), '25.0000')
    fireEvent.click(screen.getByRole('button', { name: 'Next' }))
    screen.getByText(/^Not clear/)
    expect(document.activeElement).toBe(field())
    expect(goOn).not.toHaveBeenCalled()
    typeInto(field(), '25000')
    fireEvent.keyDown(field(), { key: 'Enter' })
    fireEvent.click(screen.getByRole('button', { name: 'Next' }))
    expect(goOn).toHaveBeenCalledTimes(2)
  })

  test('has no thousands separators while its field has the focus', () => {
    render(<AmountForm />)
    expect(field().value).toBe('45,000')
    act(() => field().focus())
    expect(field().value).toBe('45000')
  })

  test('stays selected at the first click if the app has moved the focus into its field', () => {
    render(<AmountForm />)
    act(() => field().focus())
    const placesCursor = () => fireEvent.mouseDown(field())
    expect([placesCursor(), placesCursor()]).toEqual([false, true])
  })

  test('leaves the first tap on a touch screen to the browser, so that the second one places the cursor', () => {
    render(<AmountForm />)
    act(() => field().focus())
    fireEvent.touchStart(field())
    expect(fireEvent.mouseDown(field())).toBe(true)
  })

  test('that the app changes while its field has the focus is selected, so that typing replaces it', () => {
    const renderCount = (value: string) => (
      <NumberField label="common.amount" value={value} onChange={() => {}} />
    )
    const { rerender } = render(renderCount('12'))
    const field = screen.getByRole<HTMLInputElement>('textbox')
    act(() => field.focus())
    rerender(renderCount('13'))
    expect([field.value, field.selectionStart, field.selectionEnd]).toEqual(['13', 0, 2])
  })
})

test.each(countSpellings)('a count typed as %s is read as %s', (text, count) => {
  const change = vi.fn()
  render(<NumberField label="common.amount" decimals={0} value="" onChange={change} />)
  fireEvent.change(screen.getByLabelText('Amount'), { target: { value: text } })
  expect(Number(change.mock.lastCall![0])).toBe(count ?? Number.NaN)
})

test.each(phoneSpellings)(
  'the phone number %s stays as typed in its field, and is stored as %s',
  (text, number) => {
    render(<PhoneForm />)
    const field = screen.getByLabelText<HTMLInputElement>('Mobile number')
    typeInto(field, text)
    expect(field.value).toBe(text)
    expect(recordValue).toHaveBeenLastCalledWith(number)
  },
)

test('a table row opens by a tap or by Enter, but not by the button inside the row', () => {
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(200)
  const open = vi.fn()
  render(
    <DataTable
      label="party.title"
      rows={['Ali']}
      keyOf={(name) => name}
      onOpen={open}
      columns={[
        { key: 'name', heading: 'party.name', cell: (name) => name },
        { key: 'edit', heading: 'common.edit', cell: () => <button type="button">own</button> },
      ]}
    />,
  )
  fireEvent.click(screen.getByText('own'))
  fireEvent.keyDown(screen.getByText('own'), { key: 'Enter' })
  expect(open).not.toHaveBeenCalled()
  fireEvent.click(screen.getByText('Ali'))
  fireEvent.keyDown(screen.getByText('Ali').closest('tr')!, { key: 'Enter' })
  expect(open.mock.calls).toEqual([['Ali'], ['Ali']])
})

test('each label belongs to its own field, even if two fields have the same label and id', () => {
  render(
    <>
      <LabelledInput label="lending.dueDate" defaultValue="page" />
      <LabelledInput label="lending.dueDate" defaultValue="sheet" />
    </>,
  )
  const fields = screen.getAllByLabelText<HTMLInputElement>('Return date (optional)')
  expect(fields.map(({ value, id }) => [value, id])).toEqual([
    ['page', 'in-return-date-optional-'],
    ['sheet', 'in-return-date-optional-'],
  ])
})

test.each([
  [{ value: -500 }, 'Rs. 500', 'text-payable'],
  [{ value: -500, signed: true }, '− Rs. 500', 'text-payable'],
  [{ value: '-500', tone: 'ink' as const }, '− Rs. 500', 'text-ink'],
  [{ value: 500 }, 'Rs. 500', 'text-receivable'],
  [{ value: null }, 'Rs. 0', 'text-muted'],
])('an amount with the options %j is shown as %s in the colour %s', (props, text, colour) => {
  render(<MoneyAmount {...props} />)
  expect(screen.getByText(text).className).toContain(colour)
})

/**
 * Simulates a browser that measures the page while React renders. Such a browser takes the focus from a button that has just been
 * disabled.
 */
function MeasuringPage() {
  const elsewhere = useRef<HTMLInputElement>(null)
  const measure = () => {
    if (!document.activeElement?.matches(':disabled')) return
    elsewhere.current!.focus()
    elsewhere.current!.blur()
  }
  return (
    <>
      <input ref={elsewhere} />
      {/* The function is new in each render, so that React calls it while it is changing the page. */}
      <i ref={() => measure()} />
    </>
  )
}
test('the focus moves to a wizard’s new step, so that a screen reader announces the step', () => {
  render(<Wizard />)
  const next = screen.getByRole('button')
  next.focus()
  fireEvent.click(next)
  expect(document.activeElement?.textContent).toBe('2/2 · Total')
})

test('a button gets the focus back after loading', () => {
  const form = (loading: boolean) => (
    <>
      <Button text="common.save" loading={loading} />
      <MeasuringPage />
    </>
  )
  const { rerender } = render(form(false))
  const button = screen.getByRole('button')
  button.focus()
  rerender(form(true))
  expect(document.activeElement).toBe(document.body)
  rerender(form(false))
  expect(document.activeElement).toBe(button)
})

test('the error of an action is scrolled into view, but not the error of a list that can’t be loaded', () => {
  const onScroll = vi.fn()
  Element.prototype.scrollIntoView = onScroll
  const { rerender } = render(<LoadState error={new Error('offline')} />)
  expect(onScroll).not.toHaveBeenCalled()
  rerender(<ErrorNote error={new Error('offline')} />)
  expect(onScroll).toHaveBeenCalledOnce()
  Reflect.deleteProperty(Element.prototype, 'scrollIntoView')
})

test.each([
  { code: 'preview_stale', buttons: ['Open it again'] },
  // Another user has edited the bill meanwhile.
  { code: 'already_replaced', buttons: ['Open it again'] },
  { code: 'sold', buttons: [] },
])('the error message for $code has the buttons $buttons', ({ code, buttons }) => {
  render(<ErrorNote error={new ApiError(409, code, 'No', 'نہیں')} />)
  expect(screen.queryAllByRole('button').map(({ textContent }) => textContent)).toEqual(buttons)
})

test('a refusal is shown in Urdu to Urdu users, and in English to Roman Urdu users', () => {
  const { container } = render(<ErrorNote error={new ApiError(409, 'sold', 'Already sold', 'بک چکا ہے')} />)
  const read = (language: 'ur' | 'roman') => {
    act(() => switchLanguage(language))
    return container.textContent
  }
  expect([read('ur'), read('roman')]).toEqual(['بک چکا ہے', 'Already sold'])
})

test.each([
  ['IMEI1: 356938035643809', '356938035643809'],
  ['356938035643809/01', '356938035643809'],
  ['imei1: 3569', 'imei1: 3569'],
])('the search box turns "%s" into %s', (pasted, q) => {
  const search = vi.fn()
  render(<SearchBox placeholder="common.search" value="" onChange={search} />)
  fireEvent.change(screen.getByRole('textbox'), { target: { value: pasted } })
  expect(search).toHaveBeenCalledWith(q)
})

test('a screen that opens by itself ignores Enter for a moment, but no other keys', () => {
  vi.useFakeTimers()
  render(
    <IgnoreEarlyTaps>
      <LabelledInput label="common.amount" />
    </IgnoreEarlyTaps>,
  )
  const press = (key: string) => fireEvent.keyDown(screen.getByRole('textbox'), { key })
  expect([press('Enter'), press('5')]).toEqual([false, true])
  act(() => void vi.advanceTimersByTime(800))
  expect(press('Enter')).toBe(true)
  vi.useRealTimers()
})

function Rows() {
  const [rows, setRows] = useState(['Cable', 'Charger'])
  return rows.map((row) => (
    <Button key={row} text={{ en: row }} onClick={() => setRows(rows.filter((other) => other !== row))} />
  ))
}

test('the second of two quick taps on "delete" doesn’t delete the row that has moved up', async () => {
  ignoreDoubleTaps()
  render(<Rows />)
  // The event has the time of the tap, because a slow phone processes it much later.
  const tapAt = (timeStamp: number, row: string) => {
    const tap = createEvent.click(screen.getByText(row), { detail: 1 })
    return act(async () => {
      fireEvent(screen.getByText(row), Object.defineProperty(tap, 'timeStamp', { value: timeStamp }))
    })
  }
  await tapAt(1000, 'Cable')
  await tapAt(1200, 'Charger')
  screen.getByText('Charger')
  await tapAt(1500, 'Charger')
  expect(screen.queryByText('Charger')).toBeNull()
})

test('a tap made just after the screen changed is ignored, even if a slow phone processes it late', () => {
  ignoreDoubleTaps()
  const sell = vi.fn()
  render(<Button text={{ en: 'Complete sale' }} onClick={sell} />)
  const start = performance.now() + 1000
  const clock = vi.spyOn(performance, 'now')
  const at = (milliseconds: number) => clock.mockReturnValue(start + milliseconds)
  const processTap = (tappedAt: number) => {
    const button = screen.getByText('Complete sale')
    const tap = createEvent.click(button, { detail: 1 })
    fireEvent(button, Object.defineProperty(tap, 'timeStamp', { value: start + tappedAt }))
  }
  at(0)
  processTap(0)
  at(500)
  blockTapsBriefly()
  at(1100)
  processTap(600)
  expect(sell).toHaveBeenCalledTimes(1)
  processTap(1000)
  expect(sell).toHaveBeenCalledTimes(2)
  clock.mockRestore()
})

test('an Enter key that is held down counts once, except in a multi-line text field', () => {
  ignoreRepeatedEnter()
  render(
    <>
      <input aria-label="amount" />
      <textarea aria-label="note" />
    </>,
  )
  const hold = (name: string, repeat: boolean) =>
    fireEvent.keyDown(screen.getByLabelText(name), { key: 'Enter', repeat })
  expect([hold('amount', false), hold('amount', true), hold('note', true)]).toEqual([true, false, true])
})
