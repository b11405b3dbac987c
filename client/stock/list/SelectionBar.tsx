import { useState } from 'react'
import { type ReclassifyTarget, reclassifyTargets } from '../../../contract/stock/lists.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { BottomBar, Button } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { StickerDialog } from '../stickers/StickerDialog.tsx'
import { RetypeSheet } from '../units/RetypeSheet.tsx'

interface Props {
  /** `undefined`: the user isn't selecting units. */
  picked: string[] | undefined
  onSelectAll: () => void
  onRetyped: () => void
}

export function SelectionBar({ picked, onSelectAll, onRetyped }: Props) {
  const mayRetype = useIsOwnerOrManager()
  const [sheet, setSheet] = useState<'stickers' | 'retype'>()
  const [target, setTarget] = useState<ReclassifyTarget>('tablet')
  if (!picked) return null
  const close = () => setSheet(undefined)
  const button = { size: 'md', className: 'flex-1 px-2!' } as const
  return (
    <BottomBar>
      <Button {...button} variant="secondary" text="label.selectAll" onClick={onSelectAll} />
      <Button
        {...button}
        text={withValues('label.printN', { n: picked.length })}
        disabled={!picked.length}
        onClick={() => setSheet('stickers')}
      />
      {mayRetype && (
        <Button
          {...button}
          variant="secondary"
          text="devx.retype"
          disabled={!picked.length}
          onClick={() => setSheet('retype')}
        />
      )}
      <StickerDialog kind="devices" ids={picked} open={sheet === 'stickers'} onClose={close} />
      {sheet === 'retype' && (
        <RetypeSheet
          named
          ids={picked}
          targets={reclassifyTargets}
          target={target}
          onTarget={setTarget}
          onClose={close}
          onRetyped={onRetyped}
        />
      )}
    </BottomBar>
  )
}
