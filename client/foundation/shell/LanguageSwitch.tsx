import { type Language, languageNames, switchLanguage, uiLanguages, useLanguage } from '../text/translator.ts'

/** In the same order in every language: whoever can't read the page finds his button where it was. */
export function LanguageSwitch({ labels = languageNames }: { labels?: Record<Language, string> }) {
  const current = useLanguage()
  return (
    <div dir="ltr" role="group" className="flex shrink-0 rounded-full border border-line bg-surface p-0.5">
      {uiLanguages.map((language) => (
        <button
          key={language}
          type="button"
          lang={language === 'ur' ? 'ur' : 'en'}
          aria-pressed={language === current}
          onClick={() => switchLanguage(language)}
          // In the device's own Urdu letters until Urdu is chosen: four of them are not worth loading Nastaliq.
          className={`choice h-10 rounded-full border-0 px-3 text-[0.8125rem] leading-none font-semibold ${language !== 'ur' ? 'font-sans' : current === 'ur' ? 'font-urdu' : 'font-[system-ui]'}`}
        >
          {labels[language]}
        </button>
      ))}
    </div>
  )
}
