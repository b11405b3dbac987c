import { DirChevron, HelpButton, Text } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { type MoreTile, tileTones } from './moreMenu.ts'

interface Props extends Pick<MoreTile, 'label' | 'icon' | 'tone' | 'help'> {
  hint?: TextValue
  testid?: string
  onClick: () => void
}

/** A tile of the menu. If the tile is narrow, the label is below the icon instead of beside it. */
export function MenuTile({ label, hint, icon: Icon, tone = 'plain', help, testid, onClick }: Props) {
  return (
    <div className="@container relative grid">
      <button
        type="button"
        data-testid={testid}
        onClick={onClick}
        className="card grid grid-cols-[1fr_auto] content-start items-center gap-y-2 p-3 hover:shade active:shade @min-[15rem]:grid-cols-[auto_1fr_auto] @min-[15rem]:content-center @min-[15rem]:gap-x-3 @min-[15rem]:py-2.5 @min-[15rem]:pe-12"
      >
        <span className={`grid size-10 place-items-center rounded-control ${tileTones[tone].tile}`}>
          <Icon size={20} />
        </span>
        <span className="min-w-0 break-words @max-[15rem]:order-last @max-[15rem]:col-span-2">
          <Text text={label} bold />
          {hint && <Text text={hint} size="sm" tone="muted" />}
        </span>
        <DirChevron className="text-muted @max-[15rem]:me-6" />
      </button>
      {/* The help button is placed over the tile, because a button can't contain another button. */}
      <span className="absolute end-2 top-4.5 flex @min-[15rem]:top-1/2 @min-[15rem]:-translate-y-1/2">
        <HelpButton term={help} />
      </span>
    </div>
  )
}
