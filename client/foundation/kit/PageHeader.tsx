import { ArrowLeft, ArrowRight } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type { Help } from '../../help/terms.ts'
import { usePageTitle } from '../pageTitle.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { SquareButton } from './Button.tsx'
import { HelpMark } from './HelpButton.tsx'
import { LoadState } from './LoadState.tsx'
import { Text } from './Text.tsx'

interface Props {
  title: TextValue
  /** Distinguishes pages with the same title, for screen readers and in the browser's tab. */
  part?: TextValue | undefined
  back?: boolean
  /** Called by the back button. Default: go back in the browser's history. */
  onBack?: () => void
  /** The help term that the "?" button after the title explains. */
  help?: Help
  /** Shown at the other end of the header. */
  right?: ReactNode
}

export function PageHeader({ title, part, back = true, onBack, help, right }: Props) {
  const { ur, dir, pick } = useUiLanguage()
  const navigate = useNavigate()
  const titlePrefix = part ? `${pick(part)} · ` : ''
  usePageTitle({ en: titlePrefix + pick(title) })
  const Arrow = ur ? ArrowRight : ArrowLeft
  return (
    <header
      dir={dir}
      className={`flex flex-wrap items-center gap-2 max-wide:mb-2 wide:gap-x-3 wide:py-3 ${back ? '' : 'max-wide:**:[button]:min-h-12'}`}
    >
      {back && (
        <SquareButton
          icon={<Arrow size={22} />}
          text="common.back"
          label={{ en: 'Back' }}
          tone="border border-line bg-surface"
          onClick={() => (onBack ? onBack() : void navigate(-1))}
        />
      )}
      <div className="flex min-w-18 flex-1 items-center gap-0.5">
        <h1>
          {titlePrefix && <span className="sr-only">{titlePrefix}</span>}
          <Text text={title} size="lg" bold />
        </h1>
        <HelpMark help={help} />
      </div>
      {right && (
        <div className="ms-auto flex max-w-full *:[.no-print]:contents flex-wrap items-center justify-end gap-1.5">
          {right}
        </div>
      )}
    </header>
  )
}

/** The page of a record that is loading or couldn't be loaded, with the title of its list. */
export const LoadStatePage = ({
  title,
  ...loadStateProps
}: { title: TextValue } & ComponentProps<typeof LoadState>) => (
  <>
    <PageHeader title={title} />
    <LoadState {...loadStateProps} />
  </>
)
