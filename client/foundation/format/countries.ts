export * from '../../../contract/typed/countries.ts'

const createCountryNames = (language: string) => {
  try {
    return new Intl.DisplayNames(language, { type: 'region' })
  } catch {
    // Old browsers can't translate country names. They show the country code.
  }
}
const englishNames = createCountryNames('en')
const urduNames = createCountryNames('ur')

export function countryName(iso: string, language: string): string {
  try {
    return (language === 'ur' ? urduNames : englishNames)?.of(iso) ?? iso
  } catch {
    return iso
  }
}
