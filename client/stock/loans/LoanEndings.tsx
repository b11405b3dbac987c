import { useState } from 'react'
import type { Loan } from '../../../contract/stock/loans.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatWhole, toNumber } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomSheet,
  CardList,
  DotSeparated,
  Figure,
  Form,
  ListRow,
  SaveButton,
  Text,
} from '../../foundation/kit/index.ts'
import { IdCheckNotice, maySellDespiteIdCheck } from '../IdCheckNotice.tsx'

interface Props {
  loan: Loan
  onClose: () => void
  onDone: () => void
}

const UnitOnLoan = ({ loan }: { loan: Loan }) => (
  <CardList>
    <ListRow
      wrap
      title={loan.device_label}
      sub={
        <DotSeparated>
          <span className="number">{loan.imei1}</span>
          {loan.party_name}
        </DotSeparated>
      }
    />
  </CardList>
)

export function LoanReturnSheet({ loan, onClose, onDone }: Props) {
  const returnMutation = useShopMutation('POST', () => `/api/v1/loans/${loan.id}/return`)
  return (
    <BottomSheet open onClose={onClose} title="loan.markReturned">
      <Form onSubmit={() => returnMutation.mutate({}, { onSuccess: onDone })}>
        <UnitOnLoan loan={loan} />
        <Text text="loan.confirmBack" />
        <SaveButton mutation={returnMutation} text="loan.yesBack" />
      </Form>
    </BottomSheet>
  )
}

export function LoanSaleSheet({ loan, onClose, onDone }: Props) {
  const [price, setPrice] = useState('')
  const [paid, setPaid] = useState('')
  const [overrideReason, setOverrideReason] = useState('')
  const role = useSession(({ me }) => me?.user.role)
  const unit = { id: loan.device_id, verification_status: loan.verification_status }
  const sellMutation = useShopMutation('POST', () => `/api/v1/loans/${loan.id}/sell`)
  const sale = {
    price: toNumber(price),
    paid: toNumber(paid),
    ...(overrideReason && { override_reason: overrideReason }),
  }
  return (
    <BottomSheet open onClose={onClose} title="loan.sellToShop">
      <Form onSubmit={() => sellMutation.mutate(sale, { onSuccess: onDone })}>
        <UnitOnLoan loan={loan} />
        <AmountField label="loan.price" help="loan.price" autoFocus value={price} onChange={setPrice} />
        <AmountField
          label="sale.paidNow"
          help="loan.paidNow"
          hint="loan.restOnKhata"
          value={paid}
          onChange={setPaid}
        />
        <Figure
          label="loan.onTheirKhata"
          help="loan.onKhata"
          tone="receivable"
          value={formatWhole(Math.max(0, sale.price - sale.paid))}
        />
        <IdCheckNotice unit={unit} reason={overrideReason} onReason={setOverrideReason} />
        <SaveButton
          mutation={sellMutation}
          text="common.confirm"
          disabled={!price || sale.paid > sale.price}
          missingField={maySellDespiteIdCheck(unit, overrideReason, role) ? undefined : 'check'}
        />
      </Form>
    </BottomSheet>
  )
}
