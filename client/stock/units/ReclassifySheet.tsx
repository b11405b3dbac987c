/*
 * Shows a sheet that changes the category of the given units in two steps. Submitting the form
 * first asks the server for a preview. Once there is one, the same button sends the change itself,
 * unless a unit in the preview has a problem. The chosen category belongs to the parent, while the
 * sheet holds the preview and the state of both requests. Choosing another category therefore
 * clears both, and the user starts again with the preview.
 */
import { useMutation } from '@tanstack/react-query'
import type { ReclassifyTarget } from '../../../contract/stock/lists.ts'
import type { ReclassifyPreviewRow } from '../../../contract/stock/shelf.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import {
  Alert,
  BottomBar,
  BottomSheet,
  Button,
  ErrorNote,
  Form,
  SegmentedChoice,
  Text,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

interface Props {
  ids: string[]
  offeredCategories: readonly ReclassifyTarget[]
  newCategory: ReclassifyTarget
  onNewCategory: (newCategory: ReclassifyTarget) => void
  /** Shows the IMEI beside each result. */
  showsImei?: boolean
  onClose: () => void
  onReclassified?: () => void
}

/**
 * Changes the category of units, for example of tablets that were entered as phones. The server first checks whether each unit
 * can be changed.
 */
export function RetypeSheet({
  ids,
  offeredCategories,
  newCategory,
  onNewCategory,
  showsImei = false,
  onClose,
  onReclassified,
}: Props) {
  // Both requests send this same object, so what is applied is what was previewed.
  const request = { device_ids: ids, to_category: newCategory }
  const previewMutation = useMutation({
    mutationFn: () => apiPost('/api/v1/devices/reclassify/preview', request),
  })
  const applyMutation = useShopMutation('POST', () => '/api/v1/devices/reclassify/apply')
  const preview = previewMutation.data
  // The old preview was made for another category. If it stayed, the button would apply the new
  // category without a check. The resets also remove the error of the earlier attempt.
  function chooseCategory(category: ReclassifyTarget) {
    onNewCategory(category)
    previewMutation.reset()
    applyMutation.reset()
  }
  // Runs only when the change has succeeded. After a failure the sheet stays open and shows the
  // error.
  function onSuccess() {
    onClose()
    onReclassified?.()
  }
  return (
    <BottomSheet open onClose={onClose} title="devx.retype">
      <Form
        onSubmit={() => (preview ? applyMutation.mutate(request, { onSuccess }) : previewMutation.mutate())}
      >
        <WithHelp help="device.retype">
          <Text text="devx.retypeHint" tone="muted" />
        </WithHelp>
        <SegmentedChoice
          label="devx.retypeTo"
          options={offeredCategories.map((category) => ({
            value: category,
            text: `devcat.${category}` as const,
          }))}
          value={newCategory}
          onChange={chooseCategory}
        />
        {preview && <PreviewResults preview={preview} showsImei={showsImei} />}
        <ErrorNote error={previewMutation.error ?? applyMutation.error} />
        <BottomBar>
          <Button
            full
            text={preview ? 'devx.retypeApply' : 'devx.retypePreview'}
            loading={previewMutation.isPending || applyMutation.isPending}
            disabled={preview?.some(({ problems }) => problems.length)}
          />
        </BottomBar>
      </Form>
    </BottomSheet>
  )
}

/**
 * Without IMEIs, the problems of all units are joined into one alert. With them, each unit has its
 * own row, with its problems or a tick.
 */
function PreviewResults({ preview, showsImei }: { preview: ReclassifyPreviewRow[]; showsImei: boolean }) {
  const { ur, pick, cls } = useUiLanguage()
  const formatProblems = (problems: ReclassifyPreviewRow['problems']) =>
    problems.map((problem) => pick(`devx.problem.${problem}`)).join(ur ? '، ' : ', ')
  if (!showsImei) {
    // Without problems the joined text is empty, which selects the success alert.
    const problems = formatProblems(preview.flatMap((unit) => unit.problems))
    return problems ? <Alert text={{ en: problems }} /> : <Alert kind="success" text="devx.retypeHint" />
  }
  return (
    <ul className={`divide-y divide-line ${cls('md')}`}>
      {preview.map(({ id, imei1, problems }) => (
        <li key={id} className="flex items-center justify-between gap-3 py-2">
          <span className="number">{imei1}</span>
          <span className={`text-end ${problems.length ? 'text-payable' : 'text-receivable'}`}>
            {formatProblems(problems) || '✓'}
          </span>
        </li>
      ))}
    </ul>
  )
}
