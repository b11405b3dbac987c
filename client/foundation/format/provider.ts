const settings = import.meta.env

/**
 * The provider's name and contact details for the sign-in page and the website. They are set when the client is built. Empty
 * fields aren't shown, because a shop that runs its own server has no provider.
 */
export const providerContact: Record<'company' | 'site' | 'person' | 'phone' | 'tel', string> = {
  company: settings.VITE_PROVIDER_COMPANY || 'Veltora',
  /** The provider's website, without `https://`. */
  site: settings.VITE_PROVIDER_SITE || '',
  person: settings.VITE_PROVIDER_PERSON || '',
  /** `phone` is how people read the number, `tel` how a phone dials it: +923001234567. */
  phone: settings.VITE_PROVIDER_PHONE || '',
  tel: settings.VITE_PROVIDER_TEL || '',
}
