import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { rangeOfPreset } from '../periods.tsx'
import {
  clampRange,
  cleanImeiInput,
  composePhone,
  countries,
  countryByIso,
  countryOfNumber,
  findImei,
  formatCnic,
  formatDate,
  formatDateTime,
  formatDayAndMonth,
  formatMoney,
  formatWhole,
  isValidPhone,
  lakhs,
  localDate,
  nationalPart,
  parseInternational,
  parseStorageSize,
  partOfDay,
  phoneForApi,
  setCurrencySettings,
  weekdayName,
  whatsappNumber,
} from './index.ts'

describe('money', () => {
  afterEach(() => setCurrencySettings())

  test.each([
    [{}, 45_000, 'Rs. 45,000'],
    [{}, '1234.5', 'Rs. 1,234.5'],
    [{}, 0.333, 'Rs. 0.33'],
    [{}, -1200, '-Rs. 1,200'],
    [{}, 'many', 'Rs. 0'],
    [{ decimals: 2 }, 12.5, 'Rs. 12.50'],
    [{ decimals: 2 }, null, 'Rs. 0'],
    [{ decimals: '2' }, 12, 'Rs. 12'],
    [{ position: 'after' }, -1200, '-1,200 Rs.'],
    [{ position: 'AFTER', symbol: '' }, 5, 'Rs. 5'],
    [{ symbol: 'PKR' }, 5, 'PKR 5'],
  ])('with the currency settings %j, %j is shown as %s', (settings, amount, text) => {
    setCurrencySettings(settings as object)
    expect(formatMoney(amount)).toBe(text)
  })

  test('amounts are rounded to whole rupees, and lakhs to one decimal', () => {
    expect([formatWhole(null), formatWhole(-2500.5), formatWhole('1234.5')]).toEqual(['0', '2,501', '1,235'])
    expect([1_250_000, 300_000, 123_456_789].map(lakhs)).toEqual(['12.5', '3', '1,234.6'])
  })
})

// The shop's till may be set to another time zone, and an owner may open the app abroad.
describe.each(['Asia/Karachi', 'UTC', 'America/Los_Angeles'])(
  'dates in the shop’s time zone, on a device in %s',
  (zone) => {
    beforeEach(() => void vi.stubEnv('TZ', zone))
    afterEach(() => {
      vi.unstubAllEnvs()
      vi.useRealTimers()
    })

    test('adding or subtracting days crosses the ends of months and years', () => {
      expect(localDate(-1, new Date('2024-02-29T19:00:00Z'))).toBe('2024-02-29')
      expect(localDate(1, new Date('2025-12-31T18:59:00Z'))).toBe('2026-01-01')
    })

    test('today begins at midnight in the shop’s time zone', () => {
      vi.useFakeTimers({ now: new Date('2025-03-11T18:59:00Z') })
      expect([localDate(), partOfDay(), rangeOfPreset('today').to]).toEqual([
        '2025-03-11',
        'evening',
        '2025-03-11',
      ])
      vi.setSystemTime(new Date('2025-03-11T19:00:00Z'))
      expect([localDate(), partOfDay()]).toEqual(['2025-03-12', 'morning'])
      expect(rangeOfPreset('yesterday')).toMatchObject({ from: '2025-03-11', to: '2025-03-11' })
      expect([weekdayName('2025-03-12', false), formatDayAndMonth('2025-03-12')]).toEqual(['Wed', '12 Mar'])
    })

    test.each([
      ['2025-03-07T10:05:00', '07-03-2025', '07-03-2025 3:05 PM'],
      ['2025-03-07T10:05:00+05:00', '07-03-2025', '07-03-2025 10:05 AM'],
      ['2025-03-06T19:00:00Z', '07-03-2025', '07-03-2025 12:00 AM'],
      ['2025-03-07T07:00:00.123456', '07-03-2025', '07-03-2025 12:00 PM'],
      [null, '', ''],
    ])('the timestamp %s is shown in the shop’s time', (timestamp, date, dateTime) => {
      expect([formatDate(timestamp), formatDateTime(timestamp)]).toEqual([date, dateTime])
    })

    test('a date without a time is not converted to another time zone', () => {
      expect(formatDate('2025-03-07')).toBe('07-03-2025')
    })

    test('a period never ends after today, and if its dates are reversed, the date changed last is corrected', () => {
      vi.useFakeTimers({ now: new Date('2025-03-12T08:00:00Z') })
      expect(clampRange('2025-03-10', '2025-03-05')).toEqual({ from: '2025-03-05', to: '2025-03-05' })
      expect(clampRange('2025-03-10', '2025-03-05', 'to')).toEqual({ from: '2025-03-10', to: '2025-03-10' })
      expect(clampRange('2025-04-01', '2025-05-01')).toEqual({ from: '2025-03-12', to: '2025-03-12' })
    })
  },
)

describe('phone numbers', () => {
  test('the country table has 207 entries, and only two of them share another country’s calling code', () => {
    expect(countries).toHaveLength(207)
    expect(countries[16]).toMatchObject({
      iso: 'BD',
      dial: '880',
      min: 10,
      max: 10,
      example: '1712 345678',
    })
    expect(new Set(countries.map(({ dial }) => dial)).size).toBe(207 - 2)
    expect(countryByIso('??').iso).toBe('PK')
  })

  test.each([
    ['+92 300 1234567', 'PK', '3001234567'],
    ['0044 07911 123456', 'GB', '7911123456'],
    ['+1 416 555 0123', 'US', '4165550123'],
    ['+۹۷۱ ۵۰ ۱۲۳ ۴۵۶۷', 'AE', '501234567'],
    ['+', undefined, undefined],
    ['+999 123', undefined, undefined],
    ['0300 1234567', undefined, undefined],
  ])(
    '%s is split into country and national number if it starts with a known calling code',
    (text, iso, national) => {
      const parts = parseInternational(text)
      expect([parts?.country.iso, parts?.national]).toEqual([iso, national])
    },
  )

  test.each([
    ['3001234567', '03001234567', true],
    ['+92 300-1234567', '03001234567', true],
    ['0092 300 1234567', '03001234567', true],
    ['(0300) 123.4567', '03001234567', true],
    ['\u202a+92 300 1234567\u202c', '03001234567', true],
    ['923001234567', '03001234567', true],
    ['92300123456', '92300123456', false],
    ['04212345678', '04212345678', false],
    ['+971 050 123 4567', '+971501234567', true],
    ['+971 50 123 456', '+97150123456', false],
    ['+355 1234567890123', '+3551234567890123', false],
    ['', '', false],
  ])('%s is sent to the server as %s', (typed, sent, valid) => {
    expect([phoneForApi(typed), isValidPhone(typed)]).toEqual([sent, valid])
  })

  test.each([
    ['AE', '0501234567', '+971501234567'],
    ['AE', '50123456789', '+971501234567'],
    ['PK', '0300-1234567', '03001234567'],
    ['PK', '30012345678', '03001234567'],
    ['PK', '', ''],
    ['GB', '0', ''],
  ])('with the country %s, the typed number %s is stored as %s', (iso, typed, stored) => {
    expect(composePhone(countryByIso(iso), typed)).toBe(stored)
  })

  test('a stored number opens with its own country, or with Pakistan if its calling code is unknown', () => {
    const open = (stored: string) => [countryOfNumber(stored).iso, nationalPart(stored)]
    expect(open('+971501234567')).toEqual(['AE', '501234567'])
    expect(open('03001234567')).toEqual(['PK', '3001234567'])
    expect(open('+999123')).toEqual(['PK', '999123'])
  })

  test('a WhatsApp number has its calling code, but no plus sign', () => {
    const numbers = ['03001234567', '+971 50 123 4567', '0092 300 1234567', '923001234567', ' '].map(
      whatsappNumber,
    )
    expect(numbers).toEqual(['923001234567', '971501234567', '923001234567', '923001234567', ''])
  })
})

describe('CNICs, IMEIs and storage sizes', () => {
  test.each([
    ['12345', '12345'],
    ['123456', '12345-6'],
    ['12345-1234567-12', '12345-1234567-1'],
    ['۳۵۲۰۲', '35202'],
    ['CNIC No. 1: 35202 1234567 1', '35202-1234567-1'],
  ])('the CNIC %s is formatted as %s', (typed, text) => expect(formatCnic(typed)).toBe(text))

  test.each([
    ['35693', '35693'],
    ['3569380356438081', '356938035643808'],
    ['IMEI1: 356938035643809', '356938035643809'],
    ['IMEI 2 - 35 693803 564380 9', '356938035643809'],
    ['356938035643809/01', '356938035643809'],
    ['Redmi 12 356938031000906', '356938031000906'],
  ])('the IMEI field reads %s as %s', (text, imei) => expect(cleanImeiInput(text)).toBe(imei))

  test.each([
    ['IMEI1 356938035643808, IMEI2 ۳۵۶۹۳۸۰۳۵۶۴۳۸۰۹', '356938035643809'],
    ['3569380356438091', undefined],
    ['', undefined],
  ])('the IMEI found in "%s" is %s', (text, imei) => expect(findImei(text)).toBe(imei))

  test.each([
    [' 128 ', { name: '128GB', gigabytes: 128 }],
    ['2 tb', { name: '2TB', gigabytes: 2048 }],
    ['0.4', { name: '0.4GB', gigabytes: 1 }],
    ['512MB', { name: '512MB', gigabytes: 1 }],
    ['1,024 GB', undefined],
    ['big', undefined],
  ])('the typed storage size %s is parsed, or rejected if it isn’t clear', (typed, size) =>
    expect(parseStorageSize(typed)).toEqual(size),
  )
})
