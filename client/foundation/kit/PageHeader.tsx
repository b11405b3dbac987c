import { ArrowLeft, ArrowRight } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Help } from '../../help/terms.ts'
import { usePageTitle } from '../pageTitle.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { SquareButton } from './Button.tsx'
import { HelpMark } from './HelpButton.tsx'
import { Text } from './Text.tsx'

interface Props {
  title: TextValue
  back?: boolean
  /** In place of one step back in the browsing history. */
  onBack?: () => void
  /** A help term, for the "?" after the title. */
  help?: Help
  /** At the other end of the bar. */
  right?: ReactNode
}

export function PageHeader({ title, back = true, onBack, help, right }: Props) {
  const { ur, dir } = useUiLanguage()
  usePageTitle(title)
  const Arrow = ur ? ArrowRight : ArrowLeft
  return (
    <header dir={dir} className="flex flex-wrap items-center gap-2 max-wide:mb-2 wide:gap-x-3 wide:py-3">
      {back && (
        <SquareButton
          icon={<Arrow size={22} />}
          text="common.back"
          label={{ en: 'Back' }}
          onClick={() => (onBack ? onBack() : window.history.back())}
        />
      )}
      <div className="flex min-w-24 flex-1 items-center gap-0.5">
        <h1>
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
