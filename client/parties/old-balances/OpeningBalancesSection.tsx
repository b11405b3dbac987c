import { History, Plus } from 'lucide-react'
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
  HelpButton,
  LinkButton,
  LoadState,
  MoneyAmount,
  Text,
} from '../../foundation/kit/index.ts'
import { SayLine } from '../../foundation/text/gloss.tsx'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { OpeningBalanceWizard } from './OpeningBalanceWizard.tsx'

export const useOldBalancesQuery = (id?: string) =>
  useShopQuery(
    ['old-balances', id],
    useIsOwnerOrManager() && id ? `/api/v1/ledger/parties/${id}/opening-balances` : null,
  )

/** What was open with a person before the shop began here. Only the owner and the manager bring it in. */
export const OpeningBalancesSection = ({ party }: { party: Party }) =>
  useIsOwnerOrManager() && <OldBalances party={party} />

function OldBalances({ party }: { party: Party }) {
  const balances = useOldBalancesQuery(party.id)
  const [adding, setAdding] = useState(false)
  const [saved, setSaved] = useState(false)
  const [undone, setUndone] = useState<OpeningBalanceEntry>()
  const undo = useShopMutation('POST', () => `/api/v1/ledger/opening-balances/${undone!.group_id}/undo`)
  return (
    <section className="card space-y-4 p-4">
      <div className="flex items-center gap-3">
        <span className="grid size-11 shrink-0 place-items-center rounded-control bg-khata-tint text-khata">
          <History size={24} />
        </span>
        <h2 className="min-w-0">
          <Text text="old.title" size="lg" bold />
        </h2>
        <HelpButton term="old.page" size="sm" />
      </div>
      <div className="space-y-1">
        <Text text="old.hint" size="sm" tone="muted" />
        <SayLine k="say.old" englishOnly className="text-muted" />
      </div>
      {saved && <Alert kind="success" text="old.saved" />}
      {balances.error && !balances.data && <LoadState error={balances.error} retry={balances.refetch} />}
      {Boolean(balances.data?.length) && (
        <ul className="divide-y divide-line rounded-control border border-line">
          {balances.data!.map((entry) => (
            <Entry key={entry.group_id} entry={entry} onUndo={() => setUndone(entry)} />
          ))}
        </ul>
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
      {adding && (
        <OpeningBalanceWizard party={party} onClose={() => setAdding(false)} onSaved={() => setSaved(true)} />
      )}
      <ConfirmDelete
        open={undone !== undefined}
        onClose={() => setUndone(undefined)}
        title="old.undo"
        name={undone && <MoneyAmount value={undone.amount} tone="ink" size="lg" />}
        hint="old.undoHint"
        reason
        onConfirm={(reason) => undo.mutateAsync({ reason })}
      />
    </section>
  )
}

function Entry({ entry, onUndo }: { entry: OpeningBalanceEntry; onUndo: () => void }) {
  const { pick, cls } = useUiLanguage()
  const { party_owes, amount, memo, at, deleted } = entry
  return (
    <li className="flex items-center gap-3 px-4 py-2.5">
      <div className={`min-w-0 flex-1 ${deleted ? 'opacity-50' : ''}`}>
        <div className="flex flex-wrap items-center gap-2">
          <Text text={party_owes ? 'party.partyOwes' : 'party.iOwe'} bold />
          {deleted && <Badge text="del.deleted" />}
        </div>
        {memo && (
          <p className={`break-words ${cls('md')} ${deleted ? 'line-through' : ''}`}>
            <bdi>{memo}</bdi>
          </p>
        )}
        <p className="mt-1 text-xs text-muted">
          <span className="number">{formatDate(at)}</span>
        </p>
      </div>
      <div className={`flex shrink-0 flex-col items-end ${deleted ? 'opacity-50' : ''}`}>
        {party_owes ? <MoneyAmount value={amount} tone="ink" /> : <MoneyAmount value={-amount} />}
        {!deleted && (
          <span className="-mb-2">
            <LinkButton
              text="crud.delete"
              tone="text-payable"
              aria-label={pick('old.undo')}
              onClick={onUndo}
            />
          </span>
        )}
      </div>
    </li>
  )
}
