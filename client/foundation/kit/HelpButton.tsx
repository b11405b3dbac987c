import { CircleQuestionMark } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useState } from 'react'
import type { Help, HelpTerm } from '../../help/terms.ts'
import { type Language, translator, useLanguage } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { BottomSheet } from './BottomSheet.tsx'
import {
  addDirectionMarks,
  helpLanguages,
  isHelpLoaded,
  loadHelpTexts,
  readHelpLanguage,
  writeHelpLanguage,
} from './helpNotes.ts'
import { LoadState } from './LoadState.tsx'

/** The "?" button next to a field or title. `size` changes only the space around it. */
export function HelpButton({ term, size = 'md' }: { term: HelpTerm; size?: 'md' | 'sm' }) {
  const { pick } = useUiLanguage()
  const screenLanguage = useLanguage()
  const [open, setOpen] = useState(false)
  const [chosenLanguage, setChosenLanguage] = useState(readHelpLanguage)

  const chooseLanguage = (language: Language) => {
    setChosenLanguage(language)
    writeHelpLanguage(language)
  }
  return (
    <>
      <button
        type="button"
        // With `aria-label`, the "?" would become part of the field's name.
        title={pick('help.what')}
        data-help={term}
        onClick={(event) => {
          // The button may be inside a row, a label or a form that reacts to taps too.
          event.preventDefault()
          event.stopPropagation()
          // Read the language again: the user may have changed it with another help button.
          setChosenLanguage(readHelpLanguage() ?? chosenLanguage)
          setOpen(true)
        }}
        className={`relative inline-flex shrink-0 items-center justify-center rounded-full text-muted hover:text-emerald-deep before:absolute ${size === 'md' ? 'size-7 before:-inset-2' : 'size-6 before:-inset-x-2.5 before:-inset-y-1'}`}
      >
        <CircleQuestionMark
          size={16}
          strokeWidth={2.25}
          className="*:[circle]:fill-current *:[circle]:stroke-none *:[circle]:[fill-opacity:0.13]"
        />
      </button>
      <BottomSheet open={open} onClose={() => setOpen(false)} title="help.what">
        <HelpSheetContent term={term} language={chosenLanguage ?? screenLanguage} onChoose={chooseLanguage} />
      </BottomSheet>
    </>
  )
}

/** Renders the `help` property of a field or page: a "?" button for a term, or the given element. */
export const HelpMark = ({ help }: { help: Help }) =>
  typeof help === 'string' ? <HelpButton term={help} /> : help

/**
 * Adds a "?" button after a text or a choice. If the choice is a button, the "?" is shown on top of its end, so that buttons below
 * each other are equally wide.
 */
export const WithHelp = ({ help, children }: { help: HelpTerm; children: ReactNode }) => (
  <div className="group/help relative flex items-center gap-1">
    <div className="min-w-0 flex-1 [&>button]:px-11">{children}</div>
    <span className="flex rounded-full group-has-[>div>button]/help:absolute group-has-[>div>button]/help:end-2 group-has-[>div>button]/help:bg-surface">
      <HelpButton term={help} />
    </span>
  </div>
)

/** A "?" button before chips that have no label. It stays beside their first line. */
export const HelpBefore = ({ help, children }: { help: HelpTerm; children: ReactNode }) => (
  <div className="flex items-start gap-1">
    <span className="flex min-h-11 items-center">
      <HelpButton term={help} />
    </span>
    {/* A line that scrolls sideways would otherwise reach below the "?". */}
    <div className="min-w-0 flex-1 [&>.sideways]:mx-0 [&>.sideways]:px-0">{children}</div>
  </div>
)

interface HelpContentProps {
  term: HelpTerm
  language: Language
  onChoose: (language: Language) => void
}

function HelpSheetContent({ term, language, onChoose }: HelpContentProps) {
  const { pick } = useUiLanguage()
  return (
    <div data-testid="help-sheet" className="space-y-4">
      <div role="group" aria-label={pick('help.language')} dir="ltr" className="flex gap-1">
        {helpLanguages.map(({ code, name }) => (
          <button
            key={code}
            type="button"
            aria-pressed={code === language}
            onClick={() => onChoose(code)}
            className={`choice min-h-11 flex-1 rounded-control font-semibold text-muted ${code === 'ur' ? 'urdu text-[0.9375rem]' : 'text-[0.8125rem]'}`}
          >
            {name}
          </button>
        ))}
      </div>
      <HelpText key={language} term={term} language={language} />
    </div>
  )
}

function HelpText({ term, language }: Omit<HelpContentProps, 'onChoose'>) {
  const { error, retry } = useHelpTexts(language)
  if (!isHelpLoaded(language)) return <LoadState error={error} retry={retry} />

  const ur = language === 'ur'
  const translate = (key: string) => {
    const text = translator.lookup(`help.${key}`, language)
    return ur ? addDirectionMarks(text) : text
  }
  return (
    <div dir={ur ? 'rtl' : 'ltr'} lang={ur ? 'ur' : 'en'} className={ur ? 'urdu' : ''}>
      <h3 className={ur ? 'text-xl leading-[1.8] font-bold' : 'text-lg font-extrabold'}>
        {translate(`${term}.title`)}
      </h3>
      <p className={`mt-1 text-[0.9375rem] whitespace-pre-line ${ur ? 'leading-[1.9]' : 'leading-relaxed'}`}>
        {translate(`${term}.body`)}
      </p>
      <div
        className={`mt-4 rounded-card bg-emerald-tint px-4 py-3 text-[0.9375rem] whitespace-pre-line ${ur ? 'leading-[1.9]' : 'leading-relaxed'}`}
      >
        <h4 className="font-bold text-emerald-deep">{translator.lookup('help.example', language)}</h4>
        {translate(`${term}.example`)}
      </div>
    </div>
  )
}

/** Loads the help texts of a language, and renders again when they have arrived. */
function useHelpTexts(language: Language) {
  const [{ error }, setOutcome] = useState<{ error?: unknown }>({})
  const load = useCallback(() => {
    loadHelpTexts(language).then(
      () => setOutcome({}),
      (error) => setOutcome({ error }),
    )
  }, [language])
  useEffect(load, [load])
  return { error, retry: load }
}
