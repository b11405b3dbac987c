import { Check } from 'lucide-react'
import { BottomSheet } from '../kit/index.ts'
import { type Language, switchLanguage, uiLanguages, useLanguage } from '../text/translator.ts'

const languageLabels: Record<Language, string> = { ur: 'اردو', roman: 'Roman Urdu', en: 'English' }

export function LanguageSheet({ open, onClose }: { open: boolean; onClose: () => void }) {
  const currentLanguage = useLanguage()
  const choose = (language: Language) => {
    switchLanguage(language)
    onClose()
  }
  return (
    <BottomSheet open={open} onClose={onClose} title="more.language">
      <div className="flex flex-col gap-2.5">
        {uiLanguages.map((language) => (
          <button
            key={language}
            type="button"
            lang={language === 'ur' ? 'ur' : 'en'}
            aria-pressed={language === currentLanguage}
            onClick={() => choose(language)}
            className={`choice flex min-h-16 items-center justify-between rounded-control px-5 text-lg font-bold ${
              language === 'ur' ? 'urdu' : ''
            }`}
          >
            {languageLabels[language]}
            {language === currentLanguage && <Check />}
          </button>
        ))}
      </div>
    </BottomSheet>
  )
}
