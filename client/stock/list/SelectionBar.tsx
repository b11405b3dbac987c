import { useState } from 'react'
import { type RetypeTarget, retypeTargets } from '../../../contract/stock/lists.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import {
  BottomBar,
  BottomSheet,
  Button,
  ErrorNote,
  SegmentedChoice,
  Text,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { fill } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { StickerDialog } from '../stickers/StickerDialog.tsx'

interface Props {
  /** Undefined while none are being picked. */
  picked: string[] | undefined
  onSelectAll: () => void
  onRetyped: () => void
}

/** What can be done with the picked units. */
export function SelectionBar({ picked, onSelectAll, onRetyped }: Props) {
  const { pick } = useUiLanguage()
  const mayRetype = useIsOwnerOrManager()
  const [sheet, setSheet] = useState<'stickers' | 'retype'>()
  const [target, setTarget] = useState<RetypeTarget>('tablet')
  if (!picked) return null
  const close = () => setSheet(undefined)
  const button = { size: 'md', className: 'flex-1 px-2!' } as const
  return (
    <BottomBar>
      <Button {...button} variant="secondary" text="label.selectAll" onClick={onSelectAll} />
      <Button
        {...button}
        text={{ en: fill(pick('label.printN'), { n: picked.length }) }}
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
          ids={picked}
          target={target}
          onTarget={setTarget}
          onClose={close}
          onRetyped={onRetyped}
        />
      )}
    </BottomBar>
  )
}

interface RetypeProps extends Pick<Props, 'onRetyped'> {
  ids: string[]
  target: RetypeTarget
  onTarget: (target: RetypeTarget) => void
  onClose: () => void
}

function RetypeSheet({ ids, target, onTarget, onClose, onRetyped }: RetypeProps) {
  const { pick, cls } = useUiLanguage()
  const check = useShopMutation('POST', () => '/api/v1/devices/reclassify/preview')
  const apply = useShopMutation('POST', () => '/api/v1/devices/reclassify/apply')
  const request = { device_ids: ids, to_category: target }
  const preview = check.data
  const choose = (target: RetypeTarget) => {
    onTarget(target)
    check.reset()
    apply.reset()
  }
  const onSuccess = () => {
    onClose()
    onRetyped()
  }
  return (
    <BottomSheet open onClose={onClose} title="devx.retype">
      <div className="space-y-3">
        <WithHelp help="device.retype">
          <Text text="devx.retypeHint" tone="muted" />
        </WithHelp>
        <SegmentedChoice
          options={retypeTargets.map((value) => ({ value, text: `devcat.${value}` as const }))}
          value={target}
          onChange={choose}
        />
        {preview && (
          <ul className={`divide-y divide-line ${cls('md')}`}>
            {preview.map(({ id, imei1, problems }) => (
              <li key={id} className="flex items-center justify-between gap-3 py-2">
                <span className="number">{imei1}</span>
                <span className={`text-end ${problems.length ? 'text-payable' : 'text-receivable'}`}>
                  {problems.map((problem) => pick(`devx.problem.${problem}`)).join(', ') || '✓'}
                </span>
              </li>
            ))}
          </ul>
        )}
        <ErrorNote error={check.error ?? apply.error} />
        <BottomBar>
          {preview ? (
            <Button
              full
              text="devx.retypeApply"
              loading={apply.isPending}
              disabled={preview.some(({ problems }) => problems.length)}
              onClick={() => apply.mutate(request, { onSuccess })}
            />
          ) : (
            <Button
              full
              text="devx.retypePreview"
              loading={check.isPending}
              onClick={() => check.mutate(request)}
            />
          )}
        </BottomBar>
      </div>
    </BottomSheet>
  )
}
