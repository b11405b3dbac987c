import { Plus } from 'lucide-react'
import { useState } from 'react'
import { useSearchParams } from 'react-router'
import { loanViews } from '../../../contract/stock/values.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { formatNumber } from '../../foundation/format/index.ts'
import {
  Alert,
  Badge,
  Button,
  Column,
  Columns,
  HelpButton,
  PageHeader,
  Tabs,
  Text,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { GiveLoanDialog } from './GiveLoanDialog.tsx'
import { LoanCard, type LoanEnding } from './LoanCard.tsx'
import { LoanBackSheet, LoanSaleSheet } from './LoanEndings.tsx'

/** Lists the phones that are on amanat now, or those that were returned or sold. */
export function LoansPage() {
  const [address, setAddress] = useSearchParams()
  const view = loanViews.find((name) => name === address.get('view')) ?? 'out'
  const { data, error, refetch } = useShopQuery(`/api/v1/loans?status=${view}`)
  const [open, setOpen] = useState<LoanEnding | 'give' | null>(null)
  const [notice, setNotice] = useState<TextValue | null>(null)
  const closing = (done: TextValue) => ({
    onClose: () => setOpen(null),
    onDone() {
      setOpen(null)
      setNotice(done)
    },
  })
  const give = () => {
    setNotice(null)
    setOpen('give')
  }
  return (
    <div className="space-y-4">
      <PageHeader title="loan.title" help="loan.page" />
      <Columns>
        <Column stays>
          <LoansOut />
          <Button type="button" full icon={<Plus size={20} />} text="loan.give" onClick={give} />
          {notice && <Alert kind="success" text={notice} />}
        </Column>
        <Column>
          <Tabs
            options={loanViews.map((value) => ({ value, text: `loan.${value}` as const }))}
            value={view}
            onChange={(chosen) => setAddress(chosen === 'out' ? {} : { view: chosen }, { replace: true })}
            help="loan.views"
          />
          <VirtualRows rows={data} error={error} retry={refetch} empty="loan.none" keyOf={({ id }) => id}>
            {(loan) => <LoanCard loan={loan} onEnd={setOpen} />}
          </VirtualRows>
        </Column>
      </Columns>
      {open === 'give' && <GiveLoanDialog {...closing('loan.givenDone')} />}
      {open !== 'give' && open?.how === 'back' && (
        <LoanBackSheet loan={open.loan} {...closing('loan.backDone')} />
      )}
      {open !== 'give' && open?.how === 'sell' && (
        <LoanSaleSheet loan={open.loan} {...closing('loan.soldBill')} />
      )}
    </div>
  )
}

function LoansOut() {
  const { pick } = useUiLanguage()
  const { data: out } = useShopQuery('/api/v1/loans?status=out')
  const overdue = out?.filter((loan) => loan.overdue).length ?? 0
  return (
    <div className="card space-y-2 p-4">
      <div className="flex flex-wrap items-center gap-x-2">
        <span className="number text-4xl font-bold">{out ? formatNumber(out.length) : '…'}</span>
        <Text text={{ en: pick('loan.outCount', out?.length) }} bold />
        <HelpButton term="loan.outCount" />
      </div>
      {overdue > 0 && (
        <div className="flex items-center gap-1">
          <Badge tone="bad" text={{ en: `${overdue} ${pick('loan.overdue')}` }} />
          <HelpButton term="loan.overdue" />
        </div>
      )}
      <Text text="counter.loanHint" size="sm" tone="muted" />
    </div>
  )
}
