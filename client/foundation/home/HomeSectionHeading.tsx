import { Link } from 'react-router'
import type { HelpTerm } from '../../help/terms.ts'
import { DirChevron, HelpButton, Text } from '../kit/index.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

export function HomeSectionHeading({ text, help, to }: { text: TextValue; help: HelpTerm; to?: string }) {
  const { pick, cls } = useUiLanguage()
  return (
    <div className="flex items-center gap-0.5">
      <h2>
        <Text text={text} size="lg" bold />
      </h2>
      <HelpButton term={help} />
      {to && (
        <Link
          to={to}
          className={`ms-auto flex min-h-11 items-center font-semibold text-emerald hover:underline ${cls('sm')}`}
        >
          {pick('home.seeAll')}
          <DirChevron />
        </Link>
      )}
    </div>
  )
}
