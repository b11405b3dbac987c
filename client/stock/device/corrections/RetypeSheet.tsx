/*
 * Moves one unit to another category in two steps from a single form. The first submit asks the
 * server for a preview with the same body that the change will send, and the next submit applies
 * it. The preview's answer decides what submitting does, what the button says and whether it is
 * enabled, so it must belong to the category that is selected now.
 */
import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import { retypeTargets } from '../../../../contract/stock/lists.ts'
import { apiPost } from '../../../foundation/connection/requests.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { Alert, BottomSheet, Form, SaveButton, SegmentedChoice, Text } from '../../../foundation/kit/index.ts'
import { keyOf } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { SheetProps } from '../actions.ts'

/** A tablet that was entered as a phone, or the other way round: first checked, then changed. */
export function RetypeSheet({ d, onClose }: SheetProps) {
  const { ur, pick } = useUiLanguage()
  // Kept in state so that the choices, and `to` with them, stay the same while the sheet is open,
  // even if `d.category` changes once the correction is saved.
  const [targets] = useState(() => retypeTargets.filter((category) => category !== d.category))
  // The `!` relies on `retypeTargets` having at least one category other than the unit's own.
  const [to, setTo] = useState(targets[0]!)
  const request = { device_ids: [d.id], to_category: to }
  const preview = useMutation({ mutationFn: () => apiPost('/api/v1/devices/reclassify/preview', request) })
  const apply = useShopMutation('POST', () => '/api/v1/devices/reclassify/apply')

  // Undefined until a preview has succeeded, so submitting asks for one. An empty array is truthy
  // and means that nothing stands in the way: submitting then applies the change. Any entry
  // disables the button.
  const problems = preview.data
    ?.flatMap((unit) => unit.problems)
    .map((code) => pick(keyOf('devx.problem.', code)))
  // A preview holds for one category only. Without the resets, a check without problems for one
  // category would let the next submit apply another that was not checked.
  function choose(category: typeof to) {
    setTo(category)
    preview.reset()
    apply.reset()
  }
  return (
    <BottomSheet open onClose={onClose} title="devx.retype">
      <Form onSubmit={() => (problems ? apply.mutate(request, { onSuccess: onClose }) : preview.mutate())}>
        <Text text="devx.retypeHint" tone="muted" />
        <SegmentedChoice
          label="devx.retypeTo"
          help="device.retype"
          options={targets.map((category) => ({ value: category, text: `devcat.${category}` as const }))}
          value={to}
          onChange={choose}
        />
        {problems &&
          (problems.length ? (
            <Alert text={{ en: problems.join(ur ? '، ' : ', ') }} />
          ) : (
            <Alert kind="success" text="devx.retypeHint" />
          ))}
        <SaveButton
          write={problems ? apply : preview}
          text={problems ? 'devx.retypeApply' : 'devx.retypePreview'}
          disabled={Boolean(problems?.length)}
        />
      </Form>
    </BottomSheet>
  )
}
