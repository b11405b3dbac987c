import { create } from 'zustand'

/** Documents are made in one of these, whatever the language of the screens. */
export type DocumentLanguage = 'en' | 'ur'

/** The language of every document that is made from now on. It is not kept: each start begins with English. */
export const useDocumentLanguage = create<{
  lang: DocumentLanguage
  set: (lang: DocumentLanguage) => void
}>()((set) => ({ lang: 'en', set: (lang) => set({ lang }) }))

/** A path that names its language already keeps it. */
export const withDocumentLanguage = (path: string): string =>
  /[?&]lang=/.test(path) ? path : withQuery(path, `lang=${useDocumentLanguage.getState().lang}`)

export const withQuery = (path: string, query: string): string =>
  `${path}${path.includes('?') ? '&' : '?'}${query}`
