import { useEffect } from 'react'
import { create } from 'zustand'
import type { DocumentLanguage } from '../../../contract/documents.ts'
import type { FilePath } from '../../../contract/paths.ts'
import { useShopQuery } from '../connection/queries.ts'

export type { DocumentLanguage }

interface DocumentLanguages {
  /** The language that the user has chosen for all documents. It isn't saved: each start begins without a choice. */
  chosenLanguage: DocumentLanguage | null
  /** The shop's language, for papers that customers take home. */
  shopLanguage: DocumentLanguage
  set: (chosenLanguage: DocumentLanguage) => void
}

export const useDocumentLanguage = create<DocumentLanguages>()((set) => ({
  chosenLanguage: null,
  shopLanguage: 'en',
  set: (chosenLanguage) => set({ chosenLanguage }),
}))

/** Uses the shop's print language for documents. If the shop changes it, the user's own choice is reset. */
export function useSyncDocumentLanguage(enabled: boolean) {
  const shopLanguage = useShopQuery(enabled ? '/api/v1/shops/current' : null).data?.default_locale
  useEffect(() => {
    if (shopLanguage) useDocumentLanguage.setState({ shopLanguage, chosenLanguage: null })
  }, [shopLanguage])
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
export const documentLanguageOf = (
  { chosenLanguage, shopLanguage }: DocumentLanguages,
  path: FilePath,
): DocumentLanguage => chosenLanguage ?? (isReport(path) ? 'en' : shopLanguage)

/** Adds the language to a path, unless it already has one. */
export const withDocumentLanguage = (path: FilePath): FilePath =>
  /[?&]lang=/.test(path)
    ? path
    : withQuery(path, `lang=${documentLanguageOf(useDocumentLanguage.getState(), path)}`)

export const withQuery = (path: FilePath, query: string) =>
  `${path}${path.includes('?') ? '&' : '?'}${query}` as FilePath
