/*
 * Draws the parts that frame the landing page: the sticky header, the opening section, the
 * floating contact buttons and the footer. `Hero` takes its headline from the key prefix of the
 * current page, whereas the other texts are the same for the home page and the topics. The ways to
 * contact the provider come from `providerContact` and `useProviderContact`, and a link whose data
 * is empty is left out. `LandingPage` shows the footer later than the rest, and it also uses
 * `greenSectionClass` for the section with the request form.
 */
import { Phone } from 'lucide-react'
import { Fragment } from 'react'
import { Link } from 'react-router'
import { landingTopics, topicPaths } from '../../../contract/site/pages.ts'
import { providerContact } from '../../foundation/format/provider.ts'
import { LanguageSwitch } from '../../foundation/shell/LanguageSwitch.tsx'
import { StarPattern } from '../../foundation/signin/AuthLayout.tsx'
import { countList, useTextByKey } from '../words.ts'
import { icons } from './icons.ts'
import { PhoneFrame, useShotLanguage } from './pictures.tsx'
import { otherSites, useProviderContact } from './provider.ts'
import { buttonClasses, CallToAction, containerClass } from './sections.tsx'
import { shotPath } from './shots.ts'

/* The header, the first section and the footer of the website. */

export const greenSectionClass =
  'relative isolate overflow-hidden bg-night bg-linear-to-br from-night from-15% to-emerald'
/**
 * `noopener` keeps the opened page from reaching this one through `window.opener`, and
 * `noreferrer` also withholds the address of this page. The links to the other sites in the footer
 * set their own attributes, with `noopener` alone, so a change here doesn't affect them.
 */
const newTabProps = { target: '_blank', rel: 'noopener noreferrer' }

/**
 * The image has an empty `alt` because the name stands next to it as text; a screen reader would
 * otherwise read it twice. `dir="ltr"` keeps the icon to the left of the name on right-to-left
 * pages too.
 */
const Logo = () => (
  <span dir="ltr" className="flex items-center gap-2.5 font-sans text-xl font-extrabold tracking-tight">
    <img src="/icon.svg" alt="" width={36} height={36} />
    Veltora
  </span>
)

export function Header() {
  // The login link appears here only from a width of 640px. On narrower screens `Hero` shows its
  // own link to `/login` and hides it from the same width. Change both breakpoints together, or a
  // range of widths gets two links or none.
  const getText = useTextByKey()
  return (
    <header className="sticky top-0 z-30 border-b border-line bg-surface">
      <div className={`${containerClass} flex min-h-15 flex-wrap items-center gap-x-3 max-[380px]:px-2`}>
        <Logo />
        <span className="ms-auto" />
        <LanguageSwitch />
        <Link
          to="/login"
          className="hidden h-11 items-center rounded-full bg-emerald px-6 text-[0.9375rem] font-bold text-white hover:shade min-[640px]:flex"
        >
          {getText('auth.login')}
        </Link>
      </div>
    </header>
  )
}

/** `keyPrefix`: how the keys of this page's texts begin, such as `landing`. */
export function Hero({ keyPrefix }: { keyPrefix: string }) {
  // Only `h1` and `sub` follow the prefix: on the page of the topic `used` the headline is
  // `landing.topic.used.h1`. The badge, the four points and the greeting for the chat have fixed
  // keys, so a new topic doesn't need its own.
  const getText = useTextByKey()
  // Chooses the language of the screenshot in the phone. The negative bottom margin pushes that
  // phone past the end of the section, where `overflow-hidden` from `greenSectionClass` cuts it
  // off.
  const language = useShotLanguage()
  // The greeting is passed in to build the chat link, so it follows the language of the page. If
  // there is no link, the chat button is left out and the call to action stands alone.
  const chatUrl = useProviderContact().chatLink(getText('landing.waHello'))
  return (
    <section className={`${greenSectionClass} text-white`}>
      <StarPattern />
      <div
        className={`${containerClass} grid grid-cols-1 gap-10 pt-9 wide:grid-cols-[1fr_20rem] wide:gap-24 wide:pt-16`}
      >
        <div className="wide:self-center wide:pb-16">
          <p className="inline-block rounded-2xl bg-black/25 px-3.5 py-1.5 text-[0.8125rem] font-semibold text-[#f0c869]">
            {getText('landing.badge')}
          </p>
          <h1 className="mt-5 font-extrabold text-balance ltr:text-[2.5rem] ltr:leading-[1.05] ltr:tracking-[-0.03em] rtl:text-[2rem] rtl:leading-[2] wide:ltr:text-[4.25rem] wide:rtl:text-[3.25rem]">
            {getText(`${keyPrefix}.h1`)}
          </h1>
          <p className="mt-5 max-w-2xl wide:text-[1.125rem]">{getText(`${keyPrefix}.sub`)}</p>
          <div className="mt-7 flex flex-wrap gap-2.5 max-[640px]:*:grow max-[640px]:*:px-4">
            <CallToAction className={buttonClasses.gold} testid="hero-cta" />
            {chatUrl && (
              <a href={chatUrl} {...newTabProps} className={`${buttonClasses.clear} font-sans`}>
                <icons.whatsapp size={20} />
                WhatsApp
              </a>
            )}
          </div>
          <Link
            to="/login"
            className="mt-2 flex min-h-11 items-center justify-center font-semibold underline-offset-4 outline-white! hover:underline min-[640px]:hidden"
          >
            {getText('landing.haveShop')}
          </Link>
          <ul className="mt-5 grid w-fit gap-x-8 gap-y-1.5 text-[0.9375rem] font-medium min-[640px]:mt-8 min-[640px]:grid-cols-2">
            {countList(4).map((no) => (
              <li key={no}>
                <span className="text-[#f0c869]">✓ </span>
                {getText(`landing.point${no}`)}
              </li>
            ))}
          </ul>
        </div>
        <div className="mx-auto -mb-40 w-68 max-w-full self-end wide:-mb-14 wide:w-full">
          <PhoneFrame src={shotPath('home', language)} eager />
        </div>
      </div>
    </section>
  )
}

/**
 * Both buttons are optional and independent of each other: the chat needs a link, the call needs
 * `tel`. The `z-40` puts them above the sticky header, which has `z-30`.
 */
export function ContactButtons() {
  const getText = useTextByKey()
  const chatUrl = useProviderContact().chatLink(getText('landing.waHello'))
  const roundButtonClass =
    'grid size-13 place-items-center rounded-full shadow-lg ring-2 ring-white/80 transition hover:scale-105'
  // The buttons contain nothing but an icon, so the label gives screen readers a name and the
  // title gives mouse users a tooltip.
  const labelProps = (key: string) => ({ 'aria-label': getText(key), title: getText(key) })
  return (
    <aside
      data-testid="landing-contact"
      className="no-print fixed end-3 bottom-[max(0.75rem,env(safe-area-inset-bottom))] z-40 grid gap-2.5 wide:end-6 wide:bottom-6"
    >
      {chatUrl && (
        <a
          href={chatUrl}
          {...newTabProps}
          {...labelProps('landing.float.wa')}
          className={`${roundButtonClass} bg-[#128c4a] text-white`}
        >
          <icons.whatsapp size={26} />
        </a>
      )}
      {providerContact.tel && (
        <a
          href={`tel:${providerContact.tel}`}
          {...labelProps('landing.float.call')}
          className={`${roundButtonClass} bg-ink text-white`}
        >
          <Phone size={22} />
        </a>
      )}
    </aside>
  )
}

export function Footer() {
  const getText = useTextByKey()
  const { company, person, phone, tel, site } = providerContact
  const linkClass =
    'inline-block py-1.5 font-semibold text-white underline-offset-4 outline-white! hover:underline'
  const listClass = 'flex flex-wrap items-center gap-x-6'
  // Empty entries are removed before the list is drawn, because the separator depends on the
  // index. With a person and a site but no `tel`, the result is two entries with one dot between
  // them. If nothing is left, the whole line is omitted.
  const contacts = [
    person,
    tel && (
      <a key="tel" href={`tel:${tel}`} className={linkClass}>
        {phone || tel}
      </a>
    ),
    site && (
      <a key="site" href={`https://${site}`} className={linkClass}>
        {site}
      </a>
    ),
  ].filter(Boolean)
  // The home page comes first, under the key `new`, so its label is `landing.for.new.t`. The
  // topics follow in the order of `landingTopics`, which means that a new topic gets its link here
  // by itself but needs a label. The cast is there because `map` yields plain arrays of strings,
  // not pairs.
  const pages = [['new', '/welcome'], ...landingTopics.map((topic) => [topic, topicPaths[topic]])] as [
    string,
    string,
  ][]
  return (
    // Leave room at the bottom for the floating contact buttons.
    <footer className="bg-[#0e1613] pt-12 pb-36 text-[0.9375rem] text-[#c3cec7] wide:pb-16">
      <div className={`${containerClass} space-y-3`}>
        <p className="font-sans text-xl font-extrabold text-white">
          <bdi>{company === 'Veltora' ? company : `Veltora · ${company}`}</bdi>
        </p>
        {contacts.length > 0 && (
          <p dir="ltr" className="w-fit font-sans">
            {contacts.map((contact, index) => (
              <Fragment key={index}>
                {index > 0 && ' · '}
                {contact}
              </Fragment>
            ))}
          </p>
        )}
        {otherSites.length > 0 && (
          <nav aria-label={getText('landing.sites')} data-testid="landing-sites" className={listClass}>
            {getText('landing.sites')}:
            {otherSites.map(({ key, url, label }) => (
              <a
                key={key}
                href={url}
                target="_blank"
                rel="noopener"
                dir="ltr"
                className={`${linkClass} font-sans`}
              >
                {getText(`landing.site.${key}`)} · {label}
              </a>
            ))}
          </nav>
        )}
        <nav aria-label={getText('landing.topicAlso')} data-testid="landing-topics" className={listClass}>
          {pages.map(([key, path]) => (
            <Link key={key} to={path} className={linkClass}>
              {getText(`landing.for.${key}.t`)}
            </Link>
          ))}
        </nav>
        <p className="mt-6 border-t border-white/10 pt-6">{getText('landing.footer')}</p>
      </div>
    </footer>
  )
}
