import { type Language, languageNames, switchLanguage, uiLanguages, useLanguage } from '../text/translator.ts'

/** Switches the language. The order of the buttons never changes, so that somebody who can't read the page finds his language. */
export function LanguageSwitch({ labels = languageNames }: { labels?: Record<Language, string> }) {
  const currentLanguage = useLanguage()
  return (
    <div dir="ltr" role="group" className="flex shrink-0 rounded-full border border-line bg-surface p-0.5">
      {uiLanguages.map((language) => (
        <button
          key={language}
          type="button"
          lang={language === 'ur' ? 'ur' : 'en'}
          aria-pressed={language === currentLanguage}
          onClick={() => switchLanguage(language)}
          // Use the device's own font for the word "اردو" until Urdu is chosen, because the Urdu font is too large to load for
          // one word.
          className={`choice h-10 rounded-full border-0 px-3 text-[0.8125rem] leading-none font-semibold ${language !== 'ur' ? 'font-sans' : currentLanguage === 'ur' ? 'font-urdu' : 'font-[system-ui]'}`}
        >
          {labels[language]}
        </button>
      ))}
    </div>
  )
}
