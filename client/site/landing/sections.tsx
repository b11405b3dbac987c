import { Check } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { tints } from '../../foundation/kit/index.ts'
import { useTextByKey } from '../words.ts'

/* Components and classes that all sections of the website use. */

export const containerClass = 'mx-auto w-full max-w-6xl px-5'
export const cardGridClass = 'grid grid-cols-1 gap-3 min-[640px]:grid-cols-2 wide:grid-cols-3 wide:gap-4'
export const headingClass =
  'font-extrabold text-balance ltr:text-[1.75rem] ltr:leading-[1.15] ltr:tracking-tight rtl:text-[1.5rem] rtl:leading-[2] wide:ltr:text-[2.5rem] wide:rtl:text-[2.125rem]'
export const smallPrintClass = 'text-[0.9375rem] text-muted'
export const summaryClass =
  'flex cursor-pointer list-none items-center gap-3 [&::-webkit-details-marker]:hidden'

const buttonClass =
  'inline-flex min-h-13 items-center justify-center gap-2 rounded-full px-6 font-bold transition hover:shade active:scale-[0.98]'
export const buttonClasses = {
  main: `${buttonClass} bg-emerald text-white shadow-cta`,
  plain: `${buttonClass} border border-edge bg-surface text-ink`,
  /** Buttons for dark backgrounds. */
  gold: `${buttonClass} bg-[#f0c869] text-[#1b1f24] shadow-lg outline-white!`,
  clear: `${buttonClass} border border-white/45 text-white outline-white!`,
}

interface SectionProps {
  id?: string
  testid?: string
  /** The CSS classes for the background. */
  background?: string
  children: ReactNode
}

/** A section that is as wide as the window. */
export const FullWidthSection = ({ id, testid, background = '', children }: SectionProps) => (
  <section id={id} data-testid={testid} className={`scroll-mt-14 py-14 wide:py-24 ${background}`}>
    {children}
  </section>
)
export const paperSectionClass = 'border-y border-line bg-surface'

interface HeadingProps {
  badge?: ReactNode
  title: string
  sub?: string
  isOnDark?: boolean
  children?: ReactNode
}

export function SectionHeading({ badge, title, sub, isOnDark = false, children }: HeadingProps) {
  const getText = useTextByKey()
  return (
    <div className="mb-8 max-w-3xl wide:mb-12">
      {badge && (
        <p
          className={`mb-4 inline-flex items-center gap-2 rounded-full px-3.5 py-1 text-[0.8125rem] font-bold ${isOnDark ? 'bg-white/10 text-[#f0c869]' : tints.ok}`}
        >
          {badge}
        </p>
      )}
      <h2 className={headingClass}>{getText(title)}</h2>
      {sub && (
        <p className={`mt-3 text-[1.0625rem] ${isOnDark ? 'text-[#c3cec7]' : 'text-muted'}`}>
          {getText(sub)}
        </p>
      )}
      {children}
    </div>
  )
}

function goToSection(id: string, link: Element) {
  const section = document.getElementById(id)
  // The section isn't rendered yet. Try again, unless the user has left the page.
  if (!section) return void (link.isConnected && requestAnimationFrame(() => goToSection(id, link)))
  section.scrollIntoView()
  // Move the focus too, so that the Tab key continues from this section.
  section.setAttribute('tabindex', '-1')
  section.focus({ preventScroll: true })
}

/** A link to a section of the page. The browser's "back" leaves the page instead of returning to the previous section. */
export function SectionLink({ to, ...link }: { to: 'start' | 'guide' } & ComponentProps<'a'>) {
  return (
    <a
      {...link}
      href={`#${to}`}
      onClick={(event) => {
        event.preventDefault()
        goToSection(to, event.currentTarget)
      }}
    />
  )
}

export function CallToAction({
  className = buttonClasses.main,
  testid,
}: {
  className?: string
  testid?: string
}) {
  return (
    <SectionLink to="start" data-testid={testid} className={className}>
      <Check size={20} strokeWidth={2.6} />
      {useTextByKey()('landing.startTitle')}
    </SectionLink>
  )
}
