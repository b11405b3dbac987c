import { useEffect } from 'react'
import { create } from 'zustand'
import type { DocumentLanguage } from '../../../contract/documents.ts'
import type { FilePath } from '../../../contract/paths.ts'
import { useShopQuery } from '../connection/queries.ts'

export type { DocumentLanguage }

interface Languages {
  /** Of every document that is made from now on. It is not kept: each start begins without a choice. */
  chosen: DocumentLanguage | null
  /** The shop's own, for what its customers take home. */
  shops: DocumentLanguage
  set: (chosen: DocumentLanguage) => void
}

export const useDocumentLanguage = create<Languages>()((set) => ({
  chosen: null,
  shops: 'en',
  set: (chosen) => set({ chosen }),
}))

/** Takes up the active shop's language for prints, and again whenever that changes. In between, the user's choice holds. */
export function useShopsDocumentLanguage(enabled: boolean) {
  const shops = useShopQuery(enabled ? '/api/v1/shops/current' : null).data?.default_locale
  useEffect(() => {
    if (shops) useDocumentLanguage.setState({ shops, chosen: null })
  }, [shops])
}

/** Lists and reports are for the shop itself. A person's khata is for him. */
const isReport = (path: string) =>
  /\/(exports|reports?|shop-audit)\b(?!\/parties\/[^/]+\/(statement|ledger)\b)/.test(path)

/** Until the user chooses, reports are in English and paper for customers in the shop's language. */
export const documentLanguageOf = ({ chosen, shops }: Languages, path: FilePath): DocumentLanguage =>
  chosen ?? (isReport(path) ? 'en' : shops)

/** A path that names its language already keeps it. */
export const withDocumentLanguage = (path: FilePath): FilePath =>
  /[?&]lang=/.test(path)
    ? path
    : withQuery(path, `lang=${documentLanguageOf(useDocumentLanguage.getState(), path)}`)

export const withQuery = (path: FilePath, query: string) =>
  `${path}${path.includes('?') ? '&' : '?'}${query}` as FilePath
