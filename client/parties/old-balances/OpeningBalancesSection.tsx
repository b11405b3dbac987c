import { History, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { OpeningBalanceEntry, Party } from '../../../contract/parties.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  Alert,
  Badge,
  Button,
  Card,
  CardList,
  DotSeparated,
  IconButton,
  ListRow,
  LoadState,
  MoneyAmount,
  Text,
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
  const undoMutation = useShopMutation(
    'POST',
    () => `/api/v1/ledger/opening-balances/${entryToUndo!.group_id}/undo`,
  )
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
      <ConfirmDelete
        open={entryToUndo !== undefined}
        onClose={() => setEntryToUndo(undefined)}
        title="old.undo"
        name={entryToUndo && <MoneyAmount value={entryToUndo.amount} tone="ink" size="lg" />}
        hint="old.undoHint"
        reason
        onConfirm={(reason) => undoMutation.mutateAsync({ reason })}
      />
    </Card>
  )
}

function OldBalanceRow({ entry, onUndo }: { entry: OpeningBalanceEntry; onUndo: () => void }) {
  const { pick } = useUiLanguage()
  const { party_owes, amount, memo, at, deleted } = entry
  return (
    <ListRow
      wrap
      voided={deleted}
      title={pick(party_owes ? 'party.partyOwes' : 'party.iOwe')}
      sub={
        <DotSeparated>
          {memo}
          <span className="number whitespace-nowrap">{formatDate(at)}</span>
          {deleted && <Badge text="del.deleted" />}
        </DotSeparated>
      }
      right={party_owes ? <MoneyAmount value={amount} tone="ink" /> : <MoneyAmount value={-amount} />}
      actions={
        !deleted && (
          <IconButton icon={<Trash2 size={17} />} label="old.undo" tone="text-payable" onClick={onUndo} />
        )
      }
    />
  )
}
