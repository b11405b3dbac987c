import { Check, Hourglass, Printer, TriangleAlert } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { Device } from '../../../contract/stock/devices.ts'
import type { VerificationResult } from '../../../contract/stock/id-check.ts'
import { isOnShelf, isSaleBlockedByLock } from '../../../contract/stock/values.ts'
import { DocLanguageToggle } from '../../foundation/documents/index.ts'
import { Button, DonePanel, DotSeparated, ErrorNote, Text } from '../../foundation/kit/index.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { usePrintDeclaration } from './declaration.ts'
import { formatMissingParts, resultWithOverride } from './verdict.ts'

const verdicts = {
  clear: { tone: 'ok', icon: Check, text: 'verify.doneClear' },
  flagged: { tone: 'payable', icon: TriangleAlert, text: 'verify.doneFlagged' },
  pending: { tone: 'khata', icon: Hourglass, text: 'verify.donePending' },
} as const

interface Props {
  unit: Device
  savedResult: VerificationResult
  onEdit: () => void
}

/** The result of a saved check, with the next actions. */
export function CheckOutcome({ unit, savedResult, onEdit }: Props) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const declaration = usePrintDeclaration(unit.id)
  const verdict = resultWithOverride(savedResult)
  const { tone, icon, text } = verdicts[verdict]
  const canBeSold = isOnShelf(unit.status) && !isSaleBlockedByLock(unit)
  const isIncompleteCheckSkipped = verdict === 'clear' && savedResult.result === 'pending'
  const note = (
    <>
      {/*
       * If the ID check has passed, the text says that the phone can be sold. Hide it then for a phone that is locked, in repair
       * or already sold.
       */}
      {(verdict !== 'clear' || canBeSold) && (
        <Text
          text={{
            en: fillIn(pick(isIncompleteCheckSkipped ? 'verify.letPass' : text), {
              missing: formatMissingParts(savedResult),
            }),
          }}
          align="center"
          className="mb-2"
          bold
        />
      )}
      <DotSeparated>
        {`${unit.brand_name} ${unit.model_name}`}
        <span className="number">{unit.imei1}</span>
      </DotSeparated>
    </>
  )
  return (
    <DonePanel title="verify.saved" tone={tone} icon={icon} note={note}>
      {verdict === 'clear' && unit.status === 'in_stock' && canBeSold && (
        <Button full text="verify.sellNow" onClick={() => navigate(`/sale/new?device=${unit.id}`)} />
      )}
      <Button
        full
        variant="secondary"
        text="verify.backToPhone"
        onClick={() => navigate(`/stock/${unit.id}`)}
      />
      <DocLanguageToggle path={`/api/v1/devices/${unit.id}/verification/declaration`} />
      <Button
        full
        variant="secondary"
        icon={<Printer size={20} />}
        text="verify.printDeclaration"
        onClick={declaration.print}
      />
      <ErrorNote error={declaration.error} />
      <Button full variant="ghost" size="md" text="verify.editAgain" onClick={onEdit} />
    </DonePanel>
  )
}
