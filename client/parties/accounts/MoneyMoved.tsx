import { useId } from 'react'
import type { AccountTransfer } from '../../../contract/ledger/accounts.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { RowActions } from '../../foundation/corrections/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  CardList,
  Facts,
  LabelledByContext,
  ListRow,
  MoneyAmount,
  Section,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Lists the latest transfers between the shop's own accounts. */
export function MoneyMoved() {
  const { data: moves } = useShopQuery('/api/v1/ledger/transfers?limit=20')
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
  const id = useId()
  const undo = useShopMutation('POST', () => `/api/v1/ledger/groups/${move.id}/reverse`)
  const names = (
    // Use the direction of the screen, whatever the language of the names. Otherwise the arrow would point to the wrong account.
    <span id={`${id}way`} dir={dir}>
      <bdi>{pick({ en: move.from_name, ur: move.from_name_ur })}</bdi> {ur ? '←' : '→'}{' '}
      <bdi>{pick({ en: move.to_name, ur: move.to_name_ur })}</bdi>
    </span>
  )
  return (
    <ListRow
      wrap
      voided={move.reversed && 'del.deleted'}
      title={names}
      sub={
        <Facts>
          <span id={`${id}day`} className="number">
            {formatDate(move.at)}
          </span>
          {move.posted_by_name}
          {move.memo}
        </Facts>
      }
      right={
        <span id={`${id}amount`}>
          <MoneyAmount value={move.amount} tone="ink" />
        </span>
      }
      actions={
        !move.reversed && (
          // Money is often moved twice a day between the same accounts, so screen readers need the day and the amount, too.
          <LabelledByContext value={`${id}way ${id}day ${id}amount`}>
            <RowActions
              title="del.undoTransfer"
              warn="cashTransfer"
              reason
              canDelete
              name={names}
              onDelete={(reason) => undo.mutateAsync({ reason })}
            />
          </LabelledByContext>
        )
      }
    />
  )
}
