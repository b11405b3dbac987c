/*
 * Shows the goods of a sale draft as editable cards, with a shared price field for groups of like
 * units above them and buttons to add more goods below. The draft comes in as a prop, and edits go
 * back through changeDraft, so the cards show a change once the parent passes the new draft down.
 * Unit cards get changeDraft itself, while item cards get callbacks that are built here for their
 * own line. Warnings come from the figures, which are matched to the lines by position.
 */
import { useTradeLines } from '../../../foundation/connection/session.ts'
import { ChipButton, HelpButton } from '../../../foundation/kit/index.ts'
import { type CartItemLine, type ChangeSaleDraft, createLinesChange, type SaleDraft } from '../draft.ts'
import type { SaleFigures } from '../figures.ts'
import { GroupPrices } from './GroupPrices.tsx'
import { ItemLineCard } from './ItemLineCard.tsx'
import { UnitLineCard } from './UnitLineCard.tsx'
import type { PickedItem } from './useCart.ts'

interface Props {
  draft: SaleDraft
  /**
   * amountsBelowLimit holds the units first and the items after them. With 2 units, the first item
   * reads index 2, so the order must stay the same as in the draft. lossFlags is read for units
   * only.
   */
  figures: SaleFigures
  changeDraft: ChangeSaleDraft
  allowsNegativeStock: boolean
  onPickUnit: () => void
  onPickItem: () => void
  onAddTypedLine: () => void
  onAddItem: (item: PickedItem) => void
}

/** The lines of the bill, and the buttons to add one. */
export function CartLines({
  draft,
  figures: { amountsBelowLimit, lossFlags },
  changeDraft,
  allowsNegativeStock,
  onPickUnit,
  onPickItem,
  onAddTypedLine,
  onAddItem,
}: Props) {
  const tradeLines = useTradeLines()
  // Merges the changes into the one line with this key and keeps the other line objects as they
  // are. A change of { qty } leaves the description and price untouched.
  const changeItemLine = (key: string, changes: Partial<CartItemLine>) =>
    changeDraft(({ misc }) => ({
      misc: misc.map((line) => (line.key === key ? { ...line, ...changes } : line)),
    }))

  return (
    <>
      <GroupPrices
        lines={draft.lines}
        onSetPrice={(groupLines, price) => changeDraft(createLinesChange(groupLines, { price }))}
      />
      {draft.lines.map((line, index) => (
        <UnitLineCard
          key={line.device.id}
          line={line}
          amountBelowAsking={amountsBelowLimit[index]!}
          isAtLoss={lossFlags[index]!}
          isLossAccepted={draft.lossOk}
          changeDraft={changeDraft}
        />
      ))}
      {draft.misc.map((line, index) => (
        <ItemLineCard
          key={line.key}
          line={line}
          amountBelowMin={amountsBelowLimit[draft.lines.length + index]!}
          allowsNegativeStock={allowsNegativeStock}
          onChange={(changes) => changeItemLine(line.key, changes)}
          onRemove={() => changeDraft({ misc: draft.misc.filter((other) => other !== line) })}
          onPick={(item) => {
            // The typed line goes before the item is added, so the bill doesn't hold the same
            // goods twice. It is matched by key, because an edit replaces the line object.
            changeDraft(({ misc }) => ({ misc: misc.filter(({ key }) => key !== line.key) }))
            onAddItem(item)
          }}
        />
      ))}
      <div className="flex flex-wrap items-center gap-2">
        {tradeLines.devices && <ChipButton text="counter.addAnother" onClick={onPickUnit} />}
        {tradeLines.accessories && <ChipButton text="items.sellButton" onClick={onPickItem} />}
        <ChipButton text="counter.otherItem" onClick={onAddTypedLine} />
        <span className="inline-flex items-center gap-2">
          {!draft.more && (
            <ChipButton text="counter.moreOptions" onClick={() => changeDraft({ more: true })} />
          )}
          <HelpButton term="sale.items" size="sm" />
        </span>
      </div>
    </>
  )
}
