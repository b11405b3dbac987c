import { BookOpen } from 'lucide-react'
import { type ComponentProps, type PropsWithChildren, type ReactNode, useEffect } from 'react'
import { Link, useSearchParams } from 'react-router'
import { Card, Form, type MutationState, SaveButton, Text } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'

export { OnOffField as SettingsToggle } from '../../foundation/kit/index.ts'

/** Scrolls to a part of the settings page as soon as it is shown, if the user has followed a link such as `/more/settings?card=fbr-status`. */
export function useScrollIfLinked(testid: string, isShown: boolean) {
  const isLinked = useSearchParams()[0].get('card') === testid
  useEffect(() => {
    if (isLinked && isShown) document.querySelector(`[data-testid="${testid}"]`)?.scrollIntoView?.()
  }, [isLinked, isShown, testid])
}

/** A card of the settings page. Its buttons are read together with its title, because several cards have the same ones. */
export const SettingsCard = (card: ComponentProps<typeof Card>) => <Card addsTitleToButtonNames {...card} />

interface FormProps {
  form: { save: () => void; write: MutationState; isSaved: boolean; isChanged: boolean }
  disabled?: boolean
  testid?: string
}

/** The fields of a card, with the card's own save button. */
export function CardFields({ form, disabled, testid, children }: PropsWithChildren<FormProps>) {
  return (
    <Form focus={false} onSubmit={form.save}>
      {children}
      <div className="space-y-1.5">
        <SaveButton
          mutation={form.write}
          variant="secondary"
          text={form.isSaved ? 'settings.saved' : 'common.save'}
          disabled={disabled}
          data-testid={testid}
        />
        {form.isChanged && <Text text="settings.unsaved" size="sm" tone="muted" align="center" />}
      </div>
    </Form>
  )
}

/** Shows short fields side by side. Their boxes are aligned, even if one label needs two lines. */
export const SideBySide = ({ children }: { children: ReactNode }) => (
  <div className="grid grid-cols-2 items-end gap-3">{children}</div>
)

/** Shows long fields side by side if there is enough room, otherwise one below the other. */
export const AutoColumns = ({ children }: { children: ReactNode }) => (
  <div className="grid grid-cols-[repeat(auto-fit,minmax(min(12.5rem,100%),1fr))] items-start gap-3">
    {children}
  </div>
)

interface GuideProps {
  to: string
  text: TextValue
  hint: TextValue
  testid: string
}

export const GuideLink = ({ to, text, hint, testid }: GuideProps) => (
  <Link
    to={to}
    data-testid={testid}
    className="flex items-center gap-3 rounded-control bg-ink px-4 py-3 text-white"
  >
    <BookOpen size={22} className="shrink-0" />
    <span>
      <Text text={text} tone="inherit" bold />
      <Text text={hint} tone="inherit" size="sm" />
    </span>
  </Link>
)

/** The props for a text field that is always in Urdu, whatever the language of the screen. */
export const urduFieldProps = { dir: 'rtl', lang: 'ur', className: 'urdu' } as const
