export * from '../../../contract/typed/countries.ts'

const names = (language: string) => {
  try {
    return new Intl.DisplayNames(language, { type: 'region' })
  } catch {
    // An old browser without this service: the code has to do.
  }
}
const englishNames = names('en')
const urduNames = names('ur')

/** The country's name, in Urdu or English. */
export function countryName(iso: string, language: string): string {
  try {
    return (language === 'ur' ? urduNames : englishNames)?.of(iso) ?? iso
  } catch {
    return iso
  }
}
