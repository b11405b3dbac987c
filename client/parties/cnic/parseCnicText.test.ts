import { expect, test } from 'vitest'
import { type CnicReading, cnicNoteLine, parseCnicText } from './parseCnicText.ts'

const today = new Date('2026-06-15T12:00+05:00')
const read = (...lines: string[]) => parseCnicText(lines.join('\n'), today)

test('all fields are read from the text of a complete identity card', () => {
  const reading = read(
    'PAKISTAN National Identity Card',
    'Name',
    'MUHAMMAD BILAL AHMED',
    'Father Name',
    'Abdul Rehman',
    'Gender Country of Stay',
    'M Pakistan',
    'Identity Number Date of Birth',
    '35202-1234567-1 14.08.1990',
    'Date of Issue Date of Expiry',
    '01.03.2020 01.03.2030',
  )
  expect(reading).toEqual<CnicReading>({
    cnic: '35202-1234567-1',
    name: 'Muhammad Bilal Ahmed',
    fatherName: 'Abdul Rehman',
    gender: 'M',
    dob: '14.08.1990',
    issue: '01.03.2020',
    expiry: '01.03.2030',
    expired: false,
  })
  expect(cnicNoteLine(reading)).toBe('S/O Abdul Rehman · Born 14.08.1990 · CNIC valid till 01.03.2030')
})

test.each([
  ['33100 1234567 1', 'spaces instead of hyphens'],
  ['331001234567 1', 'no separator after the first five digits'],
  ['33100 — 1234567 ~ 1', 'a long dash and a tilde instead of hyphens'],
  ['33100-I234567-1', 'the letter I instead of the digit 1'],
  ['331O0-1234567-1', 'the letter O instead of the digit 0'],
])('the CNIC number is read from %s: %s', (text) => expect(read(text).cnic).toBe('33100-1234567-1'))

test.each([['33100-1234567-I'], ['933100-1234567 1'], ['0300 1234567']])(
  '%s is not read as a CNIC number',
  (text) => expect(read(text).cnic).toBeUndefined(),
)

test.each<[string, string[], string?, string?]>([
  [
    'the label "Father Name" is not read as the label "Name"',
    ['Father Name', 'Abdul Rehman'],
    undefined,
    'Abdul Rehman',
  ],
  [
    'if the father’s label is missing, his name is the next one below the holder’s',
    ['Name: Sana Iqbal', 'x', 'Iqbal Hussain'],
    'Sana Iqbal',
    'Iqbal Hussain',
  ],
  ['both names are on one line', ['Name Ali Raza Father Name Abdul Karim'], 'Ali Raza', 'Abdul Karim'],
  [
    'both names are on one line, and the father’s is longer',
    ['Name Ali Raza Father Name Syed Abdul Karim'],
    'Ali Raza',
    'Syed Abdul Karim',
  ],
  [
    'a name below the gender is not read as the father’s',
    ['Name', 'Sana Iqbal', 'Gender F', 'Iqbal Hussain'],
    'Sana Iqbal',
    undefined,
  ],
  [
    'words printed on every card are not read as a name',
    ['Name', 'Islamic Republic', 'National Identity'],
    undefined,
    undefined,
  ],
  ['a single word is not read as a name', ['Name', 'Bilal'], undefined, undefined],
])('names of the holder and his father: %s', (_, lines, name, fatherName) =>
  expect(read(...lines)).toMatchObject({ name, fatherName }),
)

test.each<[string, string, Partial<CnicReading>]>([
  ['a future date is the expiry date', '01.03.2030', { expiry: '01.03.2030', expired: false }],
  ['a past date less than 18 years ago is the date of issue', '01/03/2020', { issue: '01.03.2020' }],
  [
    'a card that expires today counts as expired',
    '15-06-2026 01.03.2020',
    { issue: '01.03.2020', expiry: '15.06.2026', expired: true },
  ],
  ['a date exactly 18 years ago is the date of birth', '15 06 2008', { dob: '15.06.2008' }],
  ['a date one day less than 18 years ago is the date of issue', '16 06 2008', { issue: '16.06.2008' }],
])('dates without labels: %s', (_, text, dates) => expect(read(text)).toEqual(dates))

test('a photo without readable text gives an empty result', () => {
  expect(read('', '~~ |')).toEqual({})
  expect(cnicNoteLine({})).toBe('')
})
