import { History, Plus } from 'lucide-react'
import { useState } from 'react'
import type { OpeningBalanceEntry, Party } from '../../../contract/parties.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
import { useInvalidateShop, useShopQuery } from '../../foundation/connection/queries.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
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
  useShopQuery<OpeningBalanceEntry[]>(
    ['old-balances', id],
    useIsOwnerOrManager() && id ? `/api/v1/ledger/parties/${id}/opening-balances` : null,
  )

/** What was open with a person before the shop began here. Only the owner and the manager bring it in. */
export const OpeningBalancesSection = ({ party }: { party: Party }) =>
  useIsOwnerOrManager() && <OldBalances party={party} />

function OldBalances({ party }: { party: Party }) {
  const refresh = useInvalidateShop()
  const balances = useOldBalancesQuery(party.id)
  const [isAdding, setAdding] = useState(false)
  const [isSaved, setSaved] = useState(false)
  // One key per opened sheet: a second tap after a lost answer must not be refused as already deleted.
  const [undoing, setUndoing] = useState<{ entry: OpeningBalanceEntry; key: string }>()

  const undo = async (reason: string) => {
    const { entry, key } = undoing!
    await apiPost(
      `/api/v1/ledger/opening-balances/${entry.group_id}/undo`,
      { reason },
      { idempotencyKey: key },
    )
    await refresh()
  }
  return (
    <section className="space-y-4 rounded-card border border-line bg-surface p-4 shadow-card">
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
      {isSaved && <Alert kind="success" text="old.saved" />}
      {balances.error && !balances.data && <LoadState error={balances.error} retry={balances.refetch} />}
      {Boolean(balances.data?.length) && (
        <ul className="divide-y divide-line rounded-control border border-line">
          {balances.data!.map((entry) => (
            <Entry key={entry.group_id} entry={entry} onUndo={() => setUndoing({ entry, key: newUuid() })} />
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
      {isAdding && (
        <OpeningBalanceWizard party={party} onClose={() => setAdding(false)} onSaved={() => setSaved(true)} />
      )}
      <ConfirmDelete
        open={undoing !== undefined}
        onClose={() => setUndoing(undefined)}
        title="old.undo"
        name={undoing && <MoneyAmount value={undoing.entry.amount} tone="ink" size="lg" />}
        hint="old.undoHint"
        reason
        onConfirm={undo}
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
