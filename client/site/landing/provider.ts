import { useShopQuery } from '../../foundation/connection/queries.ts'
import { whatsappLink } from '../../foundation/format/phones.ts'
import { providerContact } from '../../foundation/format/provider.ts'

/** The site's address without a closing slash, as the server has written it into the page's head. */
export const siteBase =
  document.querySelector<HTMLLinkElement>('link[rel=canonical]')?.href.replace(/\/welcome$/, '') ??
  location.origin

/** The provider's own site and his site for phone repairs, as far as he has named them. */
export const otherSites = [
  { key: 'cvt', label: providerContact.site },
  { key: 'tfld', label: import.meta.env.VITE_PROVIDER_REPAIR_SITE || '' },
]
  .filter(({ label }) => label)
  .map((site) => ({ ...site, address: `https://${site.label}` }))

/** What the provider offers. Without a number there is no chat, and without his Android app no download. */
export function useProviderContact() {
  const { data } = useShopQuery('/api/v1/public/info')
  const number = data?.whatsapp || providerContact.tel
  return {
    chatLink: (message: string) => (number ? whatsappLink(number, message) : undefined),
    hasAndroidApp: data?.android_app === true,
  }
}
