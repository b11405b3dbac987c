/*
 * Renders one saved return as a stack of cards and lets an owner or manager correct it. The record
 * arrives complete through props, so the cards format its values and don't calculate the
 * settlement again. Its `kind` chooses the labels, the path of the bill and the set of reasons, so
 * that returns from customers and returns to sellers share one layout. Corrections take two
 * routes: the reason and note are patched in place and then reported through `onSaved`, while a
 * customer's return can be reopened in the return wizard.
 */
import { type ReactNode, useState } from 'react'
import { Link, useNavigate } from 'react-router'
import { translateAccountName } from '../../../../contract/money/account-names.ts'
import type { ReturnReason, ReturnRecord } from '../../../../contract/trade/returns.ts'
import { returnReasons } from '../../../../contract/trade/values.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { formatDate, formatReportMoney } from '../../../foundation/format/index.ts'
import {
  Badge,
  Button,
  DotSeparated,
  Form,
  KeyValueRow,
  MoneyAmount,
  Notice,
  SaveButton,
  Text,
  TextField,
} from '../../../foundation/kit/index.ts'
import { fillIn } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { ReturnReasonChips, returnReasonText } from '../returnReasons.tsx'
import { returnTexts } from './returnTexts.ts'

interface Props {
  record: ReturnRecord
  /**
   * Adds the cost of each item, and in the money card the undone profit and the net effect.
   */
  showsCost: boolean
  /** Called after the reason was corrected. */
  onSaved: () => void
}

/** One return: its date and reason, what happened to the goods, and how the money was settled. */
export function ReturnDetail({ record, showsCost, onSaved }: Props) {
  // The wizard makes the same role check before it accepts `?replace=`, so the two must stay in
  // step: a user who saw the button without the role would only get the search step.
  const mayCorrect = useIsOwnerOrManager()
  const saleOfAnotherPhone = record.another_bill
  return (
    <div className="space-y-3">
      <ReturnFacts record={record} />
      {record.items.map((item, index) => (
        <ReturnedItem key={index} item={item} showsCost={showsCost} />
      ))}
      <ReturnMoney record={record} showsCost={showsCost} />
      {mayCorrect && <Corrections record={record} onSaved={onSaved} />}
      {saleOfAnotherPhone && (
        <Notice tone="ok" title="ret.t.another">
          <LinkTo to={`/sales/${saleOfAnotherPhone.id}`}>
            <span className="number">{`${saleOfAnotherPhone.no} · ${formatReportMoney(saleOfAnotherPhone.total)}`}</span>
          </LinkTo>
        </Notice>
      )}
    </div>
  )
}

const LinkTo = ({ to, children }: { to: string; children: ReactNode }) => (
  <Link to={to} className="inline-block py-2 font-semibold text-emerald-deep underline underline-offset-4">
    <DotSeparated>{children}</DotSeparated>
  </Link>
)

/**
 * Called as a plain function inside `DotSeparated`, not used as a component. `whitespace-nowrap`
 * keeps a date from breaking across two lines on a narrow screen.
 */
const renderDate = (date: string) => <span className="number whitespace-nowrap">{formatDate(date)}</span>

/**
 * Rows for optional facts are left out when the record has no value. A bill without a customer has
 * no `party_id`, so the party row with its link disappears as a whole.
 */
function ReturnFacts({ record }: Pick<Props, 'record'>) {
  const { pick } = useUiLanguage()
  // `daysAfterBill` has three cases: `null` shows the date alone, 0 shows the "same day" text, and
  // 3 puts 3 into the text for days. Compare with `null` explicitly, because a truthiness test
  // would also drop the same-day case.
  const { kind, days_after: daysAfterBill, item_condition: condition } = record
  return (
    <div className="card px-4 py-2">
      <KeyValueRow
        k="ret.d.when"
        v={
          <DotSeparated>
            {renderDate(record.date)}
            {daysAfterBill !== null &&
              (daysAfterBill === 0
                ? pick('ret.d.sameDay')
                : fillIn(pick('ret.d.days'), { n: daysAfterBill }))}
          </DotSeparated>
        }
      />
      <KeyValueRow
        k="ret.d.bill"
        v={
          <LinkTo to={`${returnTexts[kind].billsPath}/${record.bill_id}`}>
            <span className="number whitespace-nowrap">{record.bill_no}</span>
            {renderDate(record.bill_date)}
          </LinkTo>
        }
      />
      {record.party_id && (
        <KeyValueRow
          k={returnTexts[kind].party}
          v={
            <LinkTo to={`/parties/${record.party_id}`}>
              {record.party_name}
              {record.party_phone && <span className="number">{record.party_phone}</span>}
            </LinkTo>
          }
        />
      )}
      <KeyValueRow k="ret.d.by" v={record.by} />
      <KeyValueRow k="ret.d.reason" v={pick(returnReasonText(record.reason_code))} />
      {record.reason && <KeyValueRow k="ret.d.note" v={record.reason} />}
      {kind === 'sale' && (
        <KeyValueRow k="ret.t.warranty" v={pick(record.in_warranty ? 'ret.d.yes' : 'ret.d.no')} />
      )}
      {condition && (
        <KeyValueRow
          k="ret.x.condition"
          v={<Badge text={`ret.cond.${condition}`} tone={condition === 'ok' ? 'ok' : 'gold'} />}
        />
      )}
      {record.replaces_no && <KeyValueRow k="ret.x.replaces" v={record.replaces_no} />}
    </div>
  )
}

/**
 * The price label follows the item's own `kind`, not that of the record. Cost is compared with
 * `null`, so a cost of 0 still gets a row.
 */
function ReturnedItem({ item, showsCost }: { item: ReturnRecord['items'][number]; showsCost: boolean }) {
  const { pick, cls } = useUiLanguage()
  // `laterSale` may be absent, and its profit may be unknown. The loose `!= null` below covers
  // both, yet still shows a profit of 0.
  const { status_now: status, sold_again: laterSale } = item
  return (
    <div className="card px-4 py-2">
      <div className="flex items-center justify-between gap-3 py-1">
        <div className="min-w-0">
          <bdi className="font-bold">{item.label}</bdi>
          {item.imei && (
            <p className="text-xs text-muted">
              <span className="number">{item.imei}</span>
            </p>
          )}
        </div>
        {item.device_id && (
          <span className={cls('sm')}>
            <LinkTo to={`/stock/${item.device_id}`}>{pick('ret.d.open')}</LinkTo>
          </span>
        )}
      </div>
      <KeyValueRow k={returnTexts[item.kind].price} v={formatReportMoney(item.price)} />
      {showsCost && item.cost !== null && <KeyValueRow k="ret.d.cost" v={formatReportMoney(item.cost)} />}
      {status && (
        <KeyValueRow
          k="ret.d.now"
          v={
            <Badge
              text={`stock.status.${status}`}
              tone={status === 'in_stock' ? 'ok' : status === 'sold' ? 'muted' : 'gold'}
            />
          }
        />
      )}
      {laterSale && (
        <KeyValueRow
          k="ret.d.again"
          v={`${formatReportMoney(laterSale.price)} · ${formatDate(laterSale.date)}`}
        />
      )}
      {laterSale?.profit != null && (
        <KeyValueRow k="ret.d.againProfit" v={<MoneyAmount signed value={laterSale.profit} size="sm" />} />
      )}
    </div>
  )
}

/**
 * For a customer's return, `to_khata` includes the debt that was cancelled on the bill;
 * `typedAmountsFromSaved` in the draft relies on this. Example: goods for 10,000 with 3,000 still
 * owed and 500 kept leave 6,500 to refund, and `to_khata` is 3,000 although nothing extra was
 * credited.
 */
function ReturnMoney({ record, showsCost }: Omit<Props, 'onSaved'>) {
  const { pick } = useUiLanguage()
  // The account name is added only to a refund other than 0. Otherwise the amount stands alone,
  // since no account took part.
  const { kind, refund, refund_account: accountName, net: profitEffect } = record
  return (
    <div className="card px-4 py-2">
      <KeyValueRow k="ret.t.amount" v={formatReportMoney(record.amount)} />
      <KeyValueRow
        k={returnTexts[kind].refund}
        v={
          refund && accountName
            ? `${formatReportMoney(refund)} · ${pick(translateAccountName(accountName))}`
            : formatReportMoney(refund)
        }
      />
      <KeyValueRow k={returnTexts[kind].kept} help="cut" v={formatReportMoney(record.kept)} />
      <KeyValueRow k="ret.t.toKhata" v={formatReportMoney(record.to_khata)} />
      {showsCost && kind === 'sale' && (
        <KeyValueRow k="ret.t.undone" v={formatReportMoney(record.profit_undone)} />
      )}
      {showsCost && (
        <KeyValueRow k="ret.t.net" help="ret.net" v={<MoneyAmount signed value={profitEffect} />} />
      )}
    </div>
  )
}

/**
 * Editing the reason sends only the reason and its code, so goods and amounts stay as they were
 * saved. Changing those goes through the wizard, which loads the return by its id and fills the
 * form only for a customer's return that isn't voided. Other kinds get a hint instead of the
 * button.
 */
function Corrections({ record, onSaved }: Omit<Props, 'showsCost'>) {
  const navigate = useNavigate()
  const [isEditing, setEditing] = useState(false)
  // Both fields start from the record when this component mounts. A later `record` prop doesn't
  // overwrite what the user has typed. `null` means that no reason is chosen, which is also what a
  // second tap on the selected chip gives.
  const [reasonCode, setReasonCode] = useState(record.reason_code)
  const [note, setNote] = useState(record.reason ?? '')
  const saveMutation = useShopMutation('PATCH', () => `/api/v1/returns/${record.id}`)
  // Both fields are sent each time, so clearing one clears it in the saved return too. A note of
  // only spaces is trimmed to an empty string and sent as `null`. `onSaved` runs only after the
  // request succeeds.
  const save = () =>
    saveMutation.mutate({ reason: note.trim() || null, reason_code: reasonCode }, { onSuccess: onSaved })
  // `as const` keeps the literal types, so that `size` and `variant` aren't widened to `string`
  // when they are spread into `Button`.
  const buttonProps = { full: true, size: 'md', variant: 'secondary' } as const
  return (
    <>
      {record.kind === 'sale' ? (
        <Button
          {...buttonProps}
          text="ret.x.edit"
          onClick={() => navigate(`/return/new?replace=${record.id}`)}
        />
      ) : (
        <Text text="ret.x.undoHint" size="sm" tone="muted" />
      )}
      {isEditing ? (
        <Form onSubmit={save}>
          <ReturnReasonChips<ReturnReason>
            label="ret.d.reason"
            codes={returnReasons[record.kind]}
            value={reasonCode}
            onChange={setReasonCode}
          />
          <TextField label="ret.d.note" maxLength={300} value={note} onChange={setNote} />
          <SaveButton mutation={saveMutation} text="ret.x.saveReason" />
        </Form>
      ) : (
        <Button {...buttonProps} text="ret.x.editReason" onClick={() => setEditing(true)} />
      )}
    </>
  )
}
