/*
 * Provides the page frame and the building blocks that the guides are put together from. The frame
 * receives the guide's id, text group, test id prefix and icon, draws the header, title and
 * closing note, and shares these values through a context. Sections, the opening and the settings
 * link read that context, so they work only inside the frame. The lists, rows and examples don't
 * use it: they receive a full key prefix and can be placed anywhere. Text is always looked up by
 * key, built from a prefix and a number.
 */
import { ArrowLeft, Check, Lightbulb, type LucideIcon } from 'lucide-react'
import { createContext, type ReactNode, use } from 'react'
import { Link, useNavigate } from 'react-router'
import { useSession } from '../../foundation/connection/session.ts'
import { usePageTitle } from '../../foundation/pageTitle.ts'
import { LanguageSwitch } from '../../foundation/shell/LanguageSwitch.tsx'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { countList, useReadingFontClass, useTextByKey } from '../words.ts'

interface Guide {
  /**
   * Used as the test id of the outermost element.
   */
  id: string
  /** The group of texts that the guide uses: `pguide` for the printer guide, `fguide` for the FBR guide. */
  textGroup: 'pguide' | 'fguide'
  /** The beginning of the guide's test ids. */
  testidPrefix: 'pg' | 'fg'
  icon: LucideIcon
}

/**
 * There is no usable default. A component that reads the context outside `GuideFrame` gets `null`
 * and throws when it destructures it.
 */
const GuideContext = createContext<Guide>(null!)
/**
 * Depends on the access token alone, so it can be true while the user's details in `me` are still
 * absent.
 */
const useIsSignedIn = () => useSession((session) => session.accessToken !== null)

export const smallTextClass = 'text-[0.9375rem]'

/** The frame of a guide. Anybody can read a guide without signing in, and the page needs no data from the server. */
export function GuideFrame({ children, ...guide }: Guide & { children: ReactNode }) {
  // `guide` is every prop except `children`, and the same object is handed to the context further
  // down. The icon is renamed because JSX treats a lower-case name as an HTML tag.
  const { id, textGroup, testidPrefix, icon: Icon } = guide
  const getText = useTextByKey()
  const { dir } = useUiLanguage()
  const fontClass = useReadingFontClass()
  const navigate = useNavigate()
  const isSignedIn = useIsSignedIn()
  usePageTitle({ en: getText(`${textGroup}.title`) }, 'app.name')
  // A guide opened in a fresh tab has a history of one entry, so there is nothing to go back to.
  // In that case a signed-in reader goes to the settings and anybody else to the welcome page.
  const goBack = () =>
    history.length > 1 ? navigate(-1) : navigate(isSignedIn ? '/more/settings' : '/welcome')
  return (
    <div data-testid={id} dir={dir} className={`min-h-dvh ${fontClass}`}>
      <header className="no-print sticky top-0 z-10 border-b border-line bg-surface">
        <div className="mx-auto flex max-w-3xl flex-wrap items-center gap-x-3 gap-y-1 px-4 py-2">
          <button
            type="button"
            data-testid={`${testidPrefix}-back`}
            onClick={goBack}
            className="choice flex h-11 items-center gap-1.5 rounded-full px-3.5 text-[0.875rem] font-semibold"
          >
            <ArrowLeft size={18} className="rtl:-scale-x-100" />
            {getText(`${textGroup}.back`)}
          </button>
          <span className="grid size-10 place-items-center rounded-xl bg-ink text-white">
            <Icon size={20} />
          </span>
          <span className="me-auto font-bold">{getText(`${textGroup}.title`)}</span>
          <LanguageSwitch />
        </div>
      </header>
      <main className="mx-auto max-w-3xl space-y-4 px-4 pt-8 pb-16">
        <h1 className="text-[2.25rem] font-extrabold ltr:leading-none ltr:tracking-tight">
          {getText(`${textGroup}.title`)}
        </h1>
        <p className="mb-8 text-[1.0625rem] text-muted">{getText(`${textGroup}.sub`)}</p>
        <GuideContext value={guide}>{children}</GuideContext>
        <p className={`rounded-card bg-gold-tint p-5 ${smallTextClass}`}>{getText(`${textGroup}.note`)}</p>
      </main>
    </div>
  )
}

export function GuideSection({ no, children }: { no: number; children: ReactNode }) {
  const { textGroup, testidPrefix } = use(GuideContext)
  const getText = useTextByKey()
  // The id allows links such as `#s3`. The scroll margin keeps the heading clear of the sticky
  // header after such a jump.
  return (
    <section
      id={`s${no}`}
      data-testid={`${testidPrefix}-s${no}`}
      className="card scroll-mt-32 space-y-4 p-5 wide:p-7"
    >
      <h2 className="text-[1.25rem] font-bold">{`${no}. ${getText(`${textGroup}.s${no}.t`)}`}</h2>
      {children}
    </section>
  )
}

/** The first two sections of every guide: a short answer, and an explanation with an example. */
export function GuideOpening({ pointCount }: { pointCount: number }) {
  // Expects the keys `s1.p.1` up to `s1.p.<pointCount>`, `s2.p` and `s2.ex` in the guide's group.
  // With a count of 3 the last point is `s1.p.3`.
  const { textGroup } = use(GuideContext)
  const getText = useTextByKey()
  return (
    <>
      <GuideSection no={1}>
        <GuideTickList textGroup={`${textGroup}.s1.p`} count={pointCount} />
      </GuideSection>
      <GuideSection no={2}>
        <p>{getText(`${textGroup}.s2.p`)}</p>
        <GuideExample textKey={`${textGroup}.s2.ex`} />
      </GuideSection>
    </>
  )
}

/** The texts from `<group>.1` to `<group>.<count>`. */
interface NumberedTexts {
  /**
   * A full key prefix such as `fguide.s8.p`, unlike the field of the same name in `Guide`, which
   * is only the first part.
   */
  textGroup: string
  count: number
}

export function GuideTickList({ textGroup, count }: NumberedTexts) {
  const getText = useTextByKey()
  // `h-lh` makes the icon box one line high, so the tick stays level with the first line when the
  // text wraps.
  return (
    <ul className="space-y-2.5">
      {countList(count).map((no) => (
        <li key={no} className="flex gap-3">
          <Check size={20} strokeWidth={2.6} className="h-lh shrink-0 text-emerald-deep" />
          {getText(`${textGroup}.${no}`)}
        </li>
      ))}
    </ul>
  )
}

export function GuideExample({ textKey }: { textKey: string }) {
  return (
    <p className="flex gap-2.5 rounded-xl bg-emerald-tint p-3.5 text-[0.875rem]">
      <Lightbulb size={16} className="h-lh shrink-0 text-emerald-deep" />
      {useTextByKey()(textKey)}
    </p>
  )
}

/**
 * The small size is for plain step lists, and the large one suits cards with a title.
 */
export const NumberCircle = ({ no, large = false }: { no: number; large?: boolean }) => (
  <span
    className={`number grid shrink-0 place-items-center rounded-full bg-ink text-sm font-bold text-white ${large ? 'size-8' : 'size-6.5 rtl:mt-1'}`}
  >
    {no}
  </span>
)

/**
 * Numbers come from the position in the list, so the texts should not contain their own.
 */
export function GuideSteps({ textGroup, count }: NumberedTexts) {
  const getText = useTextByKey()
  return (
    <ol className="space-y-3">
      {countList(count).map((no) => (
        <li key={no} className="flex gap-3">
          <NumberCircle no={no} />
          {getText(`${textGroup}.${no}`)}
        </li>
      ))}
    </ol>
  )
}

/**
 * Each row uses two texts, a term and its explanation. A count of 4 for `fguide.s6.r` therefore
 * reads eight keys, from `fguide.s6.r.1.1` to `fguide.s6.r.4.2`.
 */
export function GuideRows({ textGroup, count }: NumberedTexts) {
  const getText = useTextByKey()
  return (
    <dl className="divide-y divide-line rounded-xl border border-line">
      {countList(count).map((no) => (
        <div key={no} className="p-4">
          <dt className="font-bold">{getText(`${textGroup}.${no}.1`)}</dt>
          <dd className={`text-muted ${smallTextClass}`}>{getText(`${textGroup}.${no}.2`)}</dd>
        </div>
      ))}
    </dl>
  )
}

/** A link to the settings. Only the owner sees it, because nobody else can open them. */
export function SettingsLink() {
  const { textGroup, testidPrefix, icon: Icon } = use(GuideContext)
  const getText = useTextByKey()
  // While `me` is missing the comparison gives false, so the link stays hidden until the user is
  // known.
  const isOwner = useSession(({ me }) => me?.user.role === 'owner')
  // `useIsSignedIn` is a hook and must run on every render. It stands first in the condition
  // because `||` would skip it if `!isOwner` came before it and was true.
  if (!useIsSignedIn() || !isOwner) return null
  return (
    <Link
      to="/more/settings"
      data-testid={`${testidPrefix}-to-settings`}
      className="no-print inline-flex min-h-12 items-center gap-2 rounded-full bg-ink px-5 font-bold text-white hover:shade"
    >
      <Icon size={18} />
      {getText(`${textGroup}.toSettings`)}
    </Link>
  )
}
