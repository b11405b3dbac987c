/*
 * Shows the actions for the units selected in a list: select all, print stickers, or move them to
 * another category. The parent owns the selection, and both dialogs work on the ids it passes in.
 * Only the open dialog and the chosen category are kept here.
 */
import { useState } from 'react'
import { type ReclassifyTarget, reclassifyTargets } from '../../../contract/stock/lists.ts'
import { BottomBar, Button } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { StickerDialog } from '../stickers/StickerDialog.tsx'
import { RetypeSheet } from '../units/ReclassifySheet.tsx'

interface Props {
  /** `undefined`: the user isn't selecting units. */
  selectedIds: string[] | undefined
  onSelectAll: () => void
  onReclassified: () => void
}

export function SelectionBar({ selectedIds, onSelectAll, onReclassified }: Props) {
  // One state for both dialogs, so they can't be open together. `undefined` means that neither is.
  const [sheet, setSheet] = useState<'stickers' | 'retype'>()
  // Kept here because the retype sheet is unmounted when it closes. The last choice is still there
  // when it opens again.
  const [newCategory, setNewCategory] = useState<ReclassifyTarget>('tablet')
  // Must stay below the hooks, which React needs in the same order on every render. An empty array
  // passes: the bar shows, with printing and retyping disabled.
  if (!selectedIds) return null
  const closeSheet = () => setSheet(undefined)
  const buttonProps = { size: 'md', className: 'flex-1 px-2!' } as const
  return (
    <BottomBar>
      <Button {...buttonProps} variant="secondary" text="label.selectAll" onClick={onSelectAll} />
      <Button
        {...buttonProps}
        text={withValues('label.printN', { n: selectedIds.length })}
        disabled={!selectedIds.length}
        onClick={() => setSheet('stickers')}
      />
      <Button
        {...buttonProps}
        variant="secondary"
        text="devx.retype"
        disabled={!selectedIds.length}
        onClick={() => setSheet('retype')}
      />
      <StickerDialog kind="devices" ids={selectedIds} open={sheet === 'stickers'} onClose={closeSheet} />
      {sheet === 'retype' && (
        <RetypeSheet
          showsImei
          ids={selectedIds}
          offeredCategories={reclassifyTargets}
          newCategory={newCategory}
          onNewCategory={setNewCategory}
          onClose={closeSheet}
          onReclassified={onReclassified}
        />
      )}
    </BottomBar>
  )
}
