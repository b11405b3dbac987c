import { History, Plus } from 'lucide-react'
import { useState } from 'react'
import type { OpeningBalanceEntry, Party } from '../../../contract/parties.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  Alert,
  Badge,
  BottomSheet,
  Button,
  Card,
  CardList,
  DotSeparated,
  Form,
  InlineButton,
  ListRow,
  LoadState,
  MoneyAmount,
  SaveButton,
  Text,
  TextField,
  useReason,
} from '../../foundation/kit/index.ts'
import { LabelExplanation } from '../../foundation/text/gloss.tsx'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { OpeningBalanceWizard } from './OpeningBalanceWizard.tsx'

export const useOldBalancesQuery = (id?: string) =>
  useShopQuery(useIsOwnerOrManager() && id ? `/api/v1/ledger/parties/${id}/opening-balances` : null)

/** Lists the old balances of a party. Only owners and managers see them and can add one. */
export const OpeningBalancesSection = ({ party }: { party: Party }) =>
  useIsOwnerOrManager() && <OldBalances party={party} />

function OldBalances({ party }: { party: Party }) {
  const oldBalancesQuery = useOldBalancesQuery(party.id)
  const [isAdding, setAdding] = useState(false)
  const [isSaved, setSaved] = useState(false)
  const [entryToUndo, setEntryToUndo] = useState<OpeningBalanceEntry>()
  return (
    <Card title="old.title" help="old.page" icon={<History size={24} />} tone="khata">
      <div className="space-y-1">
        <Text text="old.hint" size="sm" tone="muted" />
        <LabelExplanation k="say.old" englishOnly className="text-muted" />
      </div>
      {isSaved && <Alert kind="success" text="old.saved" />}
      {oldBalancesQuery.error && !oldBalancesQuery.data && (
        <LoadState error={oldBalancesQuery.error} retry={oldBalancesQuery.refetch} />
      )}
      {Boolean(oldBalancesQuery.data?.length) && (
        <CardList>
          {oldBalancesQuery.data!.map((entry) => (
            <OldBalanceRow key={entry.group_id} entry={entry} onUndo={() => setEntryToUndo(entry)} />
          ))}
        </CardList>
      )}
      <Button
        type="button"
        variant="secondary"
        full
        text="old.add"
        icon={<Plus size={20} />}
        onClick={() => {
          setSaved(false)
          setAdding(true)
        }}
      />
      {isAdding && (
        <OpeningBalanceWizard party={party} onClose={() => setAdding(false)} onSaved={() => setSaved(true)} />
      )}
      {entryToUndo && <UndoSheet entry={entryToUndo} onClose={() => setEntryToUndo(undefined)} />}
    </Card>
  )
}

/** Takes an old balance off the khata. The user gives a reason. */
function UndoSheet({ entry, onClose }: { entry: OpeningBalanceEntry; onClose: () => void }) {
  const { reason, isMissing: isReasonMissing, field: reasonField } = useReason()
  const undoMutation = useShopMutation('POST', () => `/api/v1/ledger/opening-balances/${entry.group_id}/undo`)
  return (
    <BottomSheet open onClose={onClose} title="old.undo">
      <Form onSubmit={() => undoMutation.mutate({ reason }, { onSuccess: onClose })}>
        <Text text="old.undoHint" tone="muted" />
        <TextField {...reasonField} autoFocus />
        <SaveButton mutation={undoMutation} variant="danger" text="old.undo" disabled={isReasonMissing} />
      </Form>
    </BottomSheet>
  )
}

function OldBalanceRow({ entry, onUndo }: { entry: OpeningBalanceEntry; onUndo: () => void }) {
  const { pick } = useUiLanguage()
  const { party_owes, amount, memo, at, deleted } = entry
  return (
    <ListRow
      wrap
      title={
        <span className={deleted ? 'text-muted' : ''}>
          {pick(party_owes ? 'party.partyOwes' : 'party.iOwe')}
        </span>
      }
      sub={
        <DotSeparated>
          {memo && <span className={deleted ? 'line-through' : ''}>{memo}</span>}
          <span className="number whitespace-nowrap">{formatDate(at)}</span>
          {deleted && <Badge text="del.deleted" />}
        </DotSeparated>
      }
      right={
        party_owes || deleted ? (
          <MoneyAmount value={amount} tone={deleted ? 'muted' : 'ink'} />
        ) : (
          <MoneyAmount value={-amount} />
        )
      }
      actions={
        !deleted && (
          <InlineButton
            text="crud.delete"
            aria-label={pick('old.undo')}
            tone="text-payable"
            onClick={onUndo}
          />
        )
      }
    />
  )
}
