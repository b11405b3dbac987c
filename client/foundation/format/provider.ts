/**
 * The provider of this software, whom the sign-in page and the website show. A provider who builds the client for his
 * own shops sets these when building; see the table of build settings in the README.
 */
const settings = import.meta.env

export const providerContact = {
  company: settings.VITE_PROVIDER_COMPANY || 'Veltora',
  site: settings.VITE_PROVIDER_SITE || 'veltora.pk',
  person: settings.VITE_PROVIDER_PERSON || 'Veltora',
  phone: settings.VITE_PROVIDER_PHONE || '',
  tel: settings.VITE_PROVIDER_TEL || '',
}
