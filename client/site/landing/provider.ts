import { useShopQuery } from '../../foundation/connection/queries.ts'
import { whatsappLink } from '../../foundation/format/phones.ts'
import { providerContact } from '../../foundation/format/provider.ts'

/** The URL of the website without a slash at the end. The server has written it into the head of the page. */
export const siteBase =
  document.querySelector<HTMLLinkElement>('link[rel=canonical]')?.href.replace(/\/welcome$/, '') ??
  location.origin

/**
 * The provider's own website and his website for phone repairs. A website without a URL is left out. `key` is the end of the text
 * key for its name: `landing.site.cvt`.
 */
export const otherSites = [
  { key: 'cvt', label: providerContact.site },
  { key: 'tfld', label: import.meta.env.VITE_PROVIDER_REPAIR_SITE || '' },
]
  .filter(({ label }) => label)
  .map((site) => ({ ...site, url: `https://${site.label}` }))

/**
 * Returns how to contact the provider. Without a phone number, `chatLink` returns no link. `hasAndroidApp`: the Android app can
 * be downloaded.
 */
export function useProviderContact() {
  const { data } = useShopQuery('/api/v1/public/info')
  const number = data?.whatsapp || providerContact.tel
  return {
    chatLink: (message: string) => (number ? whatsappLink(number, message) : undefined),
    hasAndroidApp: data?.android_app === true,
  }
}
