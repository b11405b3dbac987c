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
  ['33100 1234567 1', 'blanks for dashes'],
  ['331001234567 1', 'digits that run together'],
  ['33100 — 1234567 ~ 1', 'other dashes'],
  ['33100-I234567-1', 'an I for a 1'],
  ['331O0-1234567-1', 'an O for a 0'],
])('the CNIC number is read from %s: %s', (text) => expect(read(text).cnic).toBe('33100-1234567-1'))

test.each([['33100-1234567-I'], ['933100-1234567 1'], ['0300 1234567']])(
  '%s is not read as a CNIC number',
  (text) => expect(read(text).cnic).toBeUndefined(),
)

test.each<[string, string[], string?, string?]>([
  ['the father’s label is not the holder’s', ['Father Name', 'Abdul Rehman'], undefined, 'Abdul Rehman'],
  [
    'a father without a label stands below',
    ['Name: Sana Iqbal', 'x', 'Iqbal Hussain'],
    'Sana Iqbal',
    'Iqbal Hussain',
  ],
  ['both on one line', ['Name Ali Raza Father Name Abdul Karim'], 'Ali Raza', 'Abdul Karim'],
  [
    'the father’s is the longer one',
    ['Name Ali Raza Father Name Syed Abdul Karim'],
    'Ali Raza',
    'Syed Abdul Karim',
  ],
  ['but not below the gender', ['Name', 'Sana Iqbal', 'Gender F', 'Iqbal Hussain'], 'Sana Iqbal', undefined],
  [
    'the card’s own words are nobody',
    ['Name', 'Islamic Republic', 'National Identity'],
    undefined,
    undefined,
  ],
  ['a single word is no name', ['Name', 'Bilal'], undefined, undefined],
])('names of the holder and his father: %s', (_, lines, name, fatherName) =>
  expect(read(...lines)).toMatchObject({ name, fatherName }),
)

test.each<[string, string, Partial<CnicReading>]>([
  ['a day to come is the expiry', '01.03.2030', { expiry: '01.03.2030', expired: false }],
  ['a recent day is the issue', '01/03/2020', { issue: '01.03.2020' }],
  [
    'a card ends as its last day begins',
    '15-06-2026 01.03.2020',
    { issue: '01.03.2020', expiry: '15.06.2026', expired: true },
  ],
  ['who is eighteen today was born', '15 06 2008', { dob: '15.06.2008' }],
  ['who would be eighteen tomorrow was not', '16 06 2008', { issue: '16.06.2008' }],
])('dates without labels: %s', (_, text, dates) => expect(read(text)).toEqual(dates))

test('a photo without readable text gives an empty result', () => {
  expect(read('', '~~ |')).toEqual({})
  expect(cnicNoteLine({})).toBe('')
})
