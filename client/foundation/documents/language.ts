import { create } from 'zustand'
import type { DocumentLanguage } from '../../../contract/documents.ts'
import type { FilePath } from '../../../contract/paths.ts'

export type { DocumentLanguage }

/** The language of every document that is made from now on. It is not kept: each start begins with English. */
export const useDocumentLanguage = create<{
  lang: DocumentLanguage
  set: (lang: DocumentLanguage) => void
}>()((set) => ({ lang: 'en', set: (lang) => set({ lang }) }))

/** A path that names its language already keeps it. */
export const withDocumentLanguage = (path: FilePath): FilePath =>
  /[?&]lang=/.test(path) ? path : withQuery(path, `lang=${useDocumentLanguage.getState().lang}`)

export const withQuery = (path: FilePath, query: string) =>
  `${path}${path.includes('?') ? '&' : '?'}${query}` as FilePath
