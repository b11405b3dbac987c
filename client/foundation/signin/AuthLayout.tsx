import { Phone } from 'lucide-react'
import type { ReactNode } from 'react'
import type { TextKey } from '../../texts/index.ts'
import { providerContact } from '../format/provider.ts'
import { Text } from '../kit/index.ts'
import { usePageTitle } from '../pageTitle.ts'
import { languageNames, switchLanguage, uiLanguages, useLanguage } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { AppMark } from './AppMark.tsx'

/** The frame of the sign-in and sign-up screens, with the logo and the provider's contact details. */
export function AuthLayout({ title, children }: { title: TextKey; children: ReactNode }) {
  const { pick, cls, ur } = useUiLanguage()
  usePageTitle(title)
  return (
    <main className="flex min-h-dvh flex-col">
      <header className="relative isolate overflow-hidden bg-emerald px-4 pt-3 pb-15 text-white wide:pb-32">
        <StarPattern />
        <LanguageSwitch />
        <div className="mt-1 flex flex-col items-center text-center wide:mt-6">
          <h1
            className={`flex items-center gap-3 font-extrabold ${ur ? 'urdu text-3xl leading-[1.8]' : 'text-3xl tracking-tight'}`}
          >
            <AppMark className="size-11" />
            {pick('app.name')}
          </h1>
          <p className={`${ur ? '' : 'mt-1.5'} ${cls('sm')}`}>{pick('app.tagline')}</p>
        </div>
      </header>

      <div className="mx-auto -mt-11 w-full max-w-md flex-1 px-3 wide:-mt-24">
        <section className="card relative rounded-sheet p-4 wide:p-6">
          <h2>
            <Text text={title} size="xl" bold />
          </h2>
          <div className="mt-3">{children}</div>
        </section>
        <ContactLink />
      </div>
      <ProviderFooter />
    </main>
  )
}

function LanguageSwitch() {
  const currentLanguage = useLanguage()
  const { pick } = useUiLanguage()
  return (
    <div role="group" aria-label={pick('more.language')} className="flex justify-end gap-1.5">
      {uiLanguages.map((language) => (
        <button
          key={language}
          type="button"
          lang={language === 'ur' ? 'ur' : 'en'}
          aria-pressed={language === currentLanguage}
          onClick={() => switchLanguage(language)}
          className={`h-11 min-w-11 rounded-full px-3.5 text-sm font-semibold transition-colors ${
            // Use a system font for the word "اردو": the Urdu font is as large as the rest of the page, and isn't worth loading
            // for one word.
            language === 'ur' && currentLanguage === 'ur' ? 'urdu' : 'font-[system-ui]'
          } ${language === currentLanguage ? 'bg-white text-night' : 'bg-black/15 text-white hover:bg-black/25'}`}
        >
          {languageNames[language]}
        </button>
      ))}
    </div>
  )
}

function ContactLink() {
  const { pick, cls } = useUiLanguage()
  const { tel } = providerContact
  if (!tel) return null
  return (
    <a
      href={`tel:${tel}`}
      className={`mt-4 flex min-h-11 items-center justify-center gap-2 font-semibold text-emerald-deep ${cls('md')}`}
    >
      <Phone size={18} />
      {pick('auth.wantApp')}
    </a>
  )
}

function ProviderFooter() {
  const { pick, ur, dir } = useUiLanguage()
  const { company, site, person, phone, tel } = providerContact
  const linkClass = 'font-semibold text-ink underline-offset-2 hover:underline'
  const websiteProps = { href: `https://${site}`, target: '_blank', rel: 'noreferrer', className: linkClass }
  return (
    <footer
      dir="ltr"
      className="flex flex-wrap items-center justify-center gap-x-4 gap-y-1 px-4 py-5 text-center text-xs text-muted"
    >
      <span dir={dir}>
        <span className={ur ? 'urdu' : ''}>{pick('auth.madeBy')}</span>{' '}
        {site ? <a {...websiteProps}>{company}</a> : company}
      </span>
      {site && <a {...websiteProps}>{site}</a>}
      {tel && (
        <span>
          {person}{' '}
          <a href={`tel:${tel}`} className={`number ${linkClass}`}>
            {phone}
          </a>
        </span>
      )}
    </footer>
  )
}

/** A pattern of eight-pointed stars, as on old tiles in Lahore. */
export function StarPattern() {
  return (
    <svg aria-hidden="true" className="absolute inset-0 -z-10 size-full text-white/[0.07]">
      <pattern id="lattice" width="56" height="56" patternUnits="userSpaceOnUse">
        <g fill="none" stroke="currentColor" strokeWidth="1.5">
          <rect x="14" y="14" width="28" height="28" />
          <rect x="14" y="14" width="28" height="28" transform="rotate(45 28 28)" />
          <path d="M0 28h8.2M47.8 28H56M28 0v8.2M28 47.8V56" />
        </g>
      </pattern>
      <rect width="100%" height="100%" fill="url(#lattice)" />
    </svg>
  )
}
