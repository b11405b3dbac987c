import { useEffect } from 'react'
import { create } from 'zustand'
import type { DocumentLanguage } from '../../../contract/documents.ts'
import type { FilePath } from '../../../contract/paths.ts'
import { useShopQuery } from '../connection/queries.ts'

export type { DocumentLanguage }

interface Languages {
  /** The language that the user has chosen for all documents. It isn't saved: each start begins without a choice. */
  chosen: DocumentLanguage | null
  /** The shop's language, for papers that customers take home. */
  shops: DocumentLanguage
  set: (chosen: DocumentLanguage) => void
}

export const useDocumentLanguage = create<Languages>()((set) => ({
  chosen: null,
  shops: 'en',
  set: (chosen) => set({ chosen }),
}))

/** Uses the shop's print language for documents. If the shop changes it, the user's own choice is reset. */
export function useSyncDocumentLanguage(enabled: boolean) {
  const shops = useShopQuery(enabled ? '/api/v1/shops/current' : null).data?.default_locale
  useEffect(() => {
    if (shops) useDocumentLanguage.setState({ shops, chosen: null })
  }, [shops])
}

/**
 * Whether a document is a list or report for the shop itself. The khata of a party isn't one, because it is made for that party.
 */
const isReport = (path: string) =>
  /\/(exports|reports?|shop-audit)\b(?!\/parties\/[^/]+\/(statement|ledger)\b)/.test(path)

/**
 * Returns the language that the user has chosen. Default: English for the shop's own reports, and the shop's language for
 * customers.
 */
export const documentLanguageOf = ({ chosen, shops }: Languages, path: FilePath): DocumentLanguage =>
  chosen ?? (isReport(path) ? 'en' : shops)

/** Adds the language to a path, unless it already has one. */
export const withDocumentLanguage = (path: FilePath): FilePath =>
  /[?&]lang=/.test(path)
    ? path
    : withQuery(path, `lang=${documentLanguageOf(useDocumentLanguage.getState(), path)}`)

export const withQuery = (path: FilePath, query: string) =>
  `${path}${path.includes('?') ? '&' : '?'}${query}` as FilePath
