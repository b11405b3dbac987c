import { useEffect } from 'react'
import { create } from 'zustand'
import type { DocumentLanguage } from '../../../contract/documents.ts'
import type { FilePath } from '../../../contract/paths.ts'
import { useShopQuery } from '../connection/queries.ts'

export type { DocumentLanguage }

/** The language of every document that is made from now on. It is not kept: each start begins with the shop's own. */
export const useDocumentLanguage = create<{
  lang: DocumentLanguage
  set: (lang: DocumentLanguage) => void
}>()((set) => ({ lang: 'en', set: (lang) => set({ lang }) }))

/** Takes up the active shop's language for prints, and again whenever that changes. In between, the user's choice holds. */
export function useShopsDocumentLanguage(enabled: boolean) {
  const lang = useShopQuery(['shop-full'], enabled ? '/api/v1/shops/current' : null).data?.default_locale
  useEffect(() => {
    if (lang) useDocumentLanguage.setState({ lang })
  }, [lang])
}

/** A path that names its language already keeps it. */
export const withDocumentLanguage = (path: FilePath): FilePath =>
  /[?&]lang=/.test(path) ? path : withQuery(path, `lang=${useDocumentLanguage.getState().lang}`)

export const withQuery = (path: FilePath, query: string) =>
  `${path}${path.includes('?') ? '&' : '?'}${query}` as FilePath
