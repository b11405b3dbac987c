import { useId } from 'react'
import type { AccountTransfer } from '../../../contract/money/accounts.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { RowActions } from '../../foundation/corrections/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  CardList,
  DotSeparated,
  LabelledByContext,
  ListRow,
  MoneyAmount,
  Section,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Lists the latest transfers between the shop's own accounts. */
export function AccountTransfers() {
  const { data: transfers } = useShopQuery('/api/v1/ledger/transfers?limit=20')
  if (!transfers?.length) return null
  return (
    <Section title="cash.transfers" help="accounts.transfers">
      <CardList>
        {transfers.map((transfer) => (
          <TransferRow key={transfer.id} transfer={transfer} />
        ))}
      </CardList>
    </Section>
  )
}

function TransferRow({ transfer }: { transfer: AccountTransfer }) {
  const { ur, pick, dir } = useUiLanguage()
  const id = useId()
  const reverseMutation = useShopMutation('POST', () => `/api/v1/ledger/groups/${transfer.id}/reverse`)
  const accountNames = (
    // Use the direction of the screen, whatever the language of the names. Otherwise the arrow would point to the wrong account.
    <span id={`${id}way`} dir={dir}>
      <bdi>{pick({ en: transfer.from_name, ur: transfer.from_name_ur })}</bdi> {ur ? '←' : '→'}{' '}
      <bdi>{pick({ en: transfer.to_name, ur: transfer.to_name_ur })}</bdi>
    </span>
  )
  return (
    <ListRow
      wrap
      voided={transfer.reversed && 'del.deleted'}
      title={accountNames}
      sub={
        <DotSeparated>
          <span id={`${id}day`} className="number">
            {formatDate(transfer.at)}
          </span>
          {transfer.posted_by_name}
          {transfer.memo}
        </DotSeparated>
      }
      right={
        <span id={`${id}amount`}>
          <MoneyAmount value={transfer.amount} tone="ink" />
        </span>
      }
      actions={
        !transfer.reversed && (
          // Money is often moved twice a day between the same accounts, so screen readers need the day and the amount, too.
          <LabelledByContext value={`${id}way ${id}day ${id}amount`}>
            <RowActions
              title="del.undoTransfer"
              warn="cashTransfer"
              reason
              canDelete
              name={accountNames}
              onDelete={(reason) => reverseMutation.mutateAsync({ reason })}
            />
          </LabelledByContext>
        )
      }
    />
  )
}
