import { useState } from 'react'
import type { AccountTransfer } from '../../../contract/accounts.ts'
import { useInvalidateShop, useShopQuery } from '../../foundation/connection/queries.ts'
import { apiPost, newUuid } from '../../foundation/connection/requests.ts'
import { RowActions } from '../../foundation/corrections/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import { CardList, ListRow, MoneyAmount, Section } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** The last moves between the shop's own accounts. */
export function MoneyMoved() {
  const { data: moves } = useShopQuery<AccountTransfer[]>(
    ['account-transfers'],
    '/api/v1/ledger/transfers?limit=20',
  )
  if (!moves?.length) return null
  return (
    <Section title="cash.transfers" help="accounts.transfers">
      <CardList>
        {moves.map((move) => (
          <MoveRow key={move.id} move={move} />
        ))}
      </CardList>
    </Section>
  )
}

function MoveRow({ move }: { move: AccountTransfer }) {
  const { ur, pick, dir } = useUiLanguage()
  const refresh = useInvalidateShop()
  // After a lost answer the same tap must not be told that the move is already undone.
  const [key] = useState(newUuid)
  const undo = async (reason: string) => {
    await apiPost(`/api/v1/ledger/groups/${move.id}/reverse`, { reason }, { idempotencyKey: key })
    await refresh()
  }

  const names = (
    // In the screen's direction, whatever the names are written in: else the arrow points at where the money came from.
    <span dir={dir}>
      <bdi>{pick({ en: move.from_name, ur: move.from_name_ur })}</bdi> {ur ? '←' : '→'}{' '}
      <bdi>{pick({ en: move.to_name, ur: move.to_name_ur })}</bdi>
    </span>
  )
  const row = {
    whole: true,
    sub: (
      <>
        <span className="number">{formatDate(move.at)}</span>
        {[move.posted_by_name, move.memo].filter(Boolean).map((text, i) => (
          <span key={i}>
            {' · '}
            <bdi>{text}</bdi>
          </span>
        ))}
      </>
    ),
    right: <MoneyAmount value={move.amount} tone="ink" />,
  }
  if (move.reversed) {
    return (
      <div className="opacity-50">
        <ListRow {...row} title={<s>{names}</s>} right={<s>{row.right}</s>} />
      </div>
    )
  }
  return (
    <ListRow
      {...row}
      title={names}
      actions={
        <RowActions
          title="del.undoTransfer"
          warn="cashTransfer"
          reason
          canDelete
          name={names}
          onDelete={undo}
        />
      }
    />
  )
}
