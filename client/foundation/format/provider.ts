const settings = import.meta.env

/**
 * Who provides this software: shown on the sign-in page and the website, and dialled from there. Set when the client is
 * built. A shop that runs the product by itself has no provider; what is empty here isn't shown.
 */
export const providerContact: Record<'company' | 'site' | 'person' | 'phone' | 'tel', string> = {
  company: settings.VITE_PROVIDER_COMPANY || 'Veltora',
  /** Without https:// */
  site: settings.VITE_PROVIDER_SITE || '',
  person: settings.VITE_PROVIDER_PERSON || '',
  /** The number as people read it, and as a phone dials it: +923001234567. */
  phone: settings.VITE_PROVIDER_PHONE || '',
  tel: settings.VITE_PROVIDER_TEL || '',
}
