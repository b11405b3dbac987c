/*
 * Shows one button per document language and marks the one that currently applies to the given
 * `path`. The store behind `useDocumentLanguage` holds the choice, not this component, so a tap
 * reaches later exports elsewhere too. The interface language comes from `useUiLanguage` and
 * affects just the labels and the direction of the row.
 */
import { Languages } from 'lucide-react'
import type { FilePath } from '../../../contract/paths.ts'
import { HelpButton } from '../kit/index.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { type DocumentLanguage, documentLanguageOf, useDocumentLanguage } from './language.ts'

/**
 * Each name is written in its own language and not passed through `pick`, so a reader finds it
 * whatever the interface language is.
 */
const documentLanguageChoices: { code: DocumentLanguage; name: string }[] = [
  { code: 'en', name: 'English' },
  { code: 'ur', name: 'اردو' },
]

/**
 * Chooses the language of everything that is printed, saved or shared from now on. Until the user has chosen one, the language
 * depends on the document's `path`.
 */
export function DocLanguageToggle({ path }: { path: FilePath }) {
  const { pick, cls, dir } = useUiLanguage()
  const languageSettings = useDocumentLanguage()
  // Derived on each render, so without a choice two documents on different paths can have
  // different buttons pressed.
  const lang = documentLanguageOf(languageSettings, path)
  return (
    <div
      role="group"
      aria-label={pick('docLang.title')}
      dir={dir}
      className="flex flex-wrap items-center gap-1.5 rounded-control bg-surface py-1 ps-3 pe-1 in-data-sheet:px-0"
    >
      <Languages size={18} className="shrink-0 text-muted" />
      <span className={`${cls('sm')} min-w-0 font-semibold`}>{pick('docLang.title')}</span>
      <HelpButton term="picker.docLang" size="sm" />
      <div dir="ltr" className="ms-auto flex gap-1">
        {documentLanguageChoices.map(({ code, name }) => (
          <button
            key={code}
            type="button"
            lang={code}
            aria-pressed={code === lang}
            onClick={() => languageSettings.set(code)}
            className={`choice min-h-11 min-w-14 text-muted rounded-[calc(var(--corner)-4px)] px-2 wide:px-3 font-semibold ${code === 'ur' ? 'urdu text-[0.9375rem] leading-[1.7]' : 'text-[0.8125rem]'}`}
          >
            {name}
          </button>
        ))}
      </div>
    </div>
  )
}
