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
  HelpBefore,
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
import { LoanReturnSheet, LoanSaleSheet } from './LoanEndings.tsx'

/** Lists the phones that are on amanat now, or those that were returned or sold. */
export function LoansPage() {
  const [searchParams, setSearchParams] = useSearchParams()
  const view = loanViews.find((name) => name === searchParams.get('view')) ?? 'out'
  const { data, error, refetch } = useShopQuery(`/api/v1/loans?status=${view}`)
  const [visibleSheet, setVisibleSheet] = useState<LoanEnding | 'give' | null>(null)
  const [notice, setNotice] = useState<TextValue | null>(null)
  const createSheetHandlers = (doneText: TextValue) => ({
    onClose: () => setVisibleSheet(null),
    onDone() {
      setVisibleSheet(null)
      setNotice(doneText)
    },
  })
  const openGiveSheet = () => {
    setNotice(null)
    setVisibleSheet('give')
  }
  return (
    <div className="space-y-4">
      <PageHeader title="loan.title" help="loan.page" />
      <Columns>
        <Column isSticky>
          <CurrentLoansCard />
          <Button type="button" full icon={<Plus size={20} />} text="loan.give" onClick={openGiveSheet} />
          {notice && <Alert kind="success" text={notice} />}
        </Column>
        <Column>
          <HelpBefore help="loan.views">
            <Tabs
              options={loanViews.map((value) => ({ value, text: `loan.${value}` as const }))}
              value={view}
              onChange={(chosenView) =>
                setSearchParams(chosenView === 'out' ? {} : { view: chosenView }, { replace: true })
              }
            />
          </HelpBefore>
          <VirtualRows rows={data} error={error} retry={refetch} empty="loan.none" keyOf={({ id }) => id}>
            {(loan) => <LoanCard loan={loan} onEnd={setVisibleSheet} />}
          </VirtualRows>
        </Column>
      </Columns>
      {visibleSheet === 'give' && <GiveLoanDialog {...createSheetHandlers('loan.givenDone')} />}
      {visibleSheet !== 'give' && visibleSheet?.outcome === 'back' && (
        <LoanReturnSheet loan={visibleSheet.loan} {...createSheetHandlers('loan.backDone')} />
      )}
      {visibleSheet !== 'give' && visibleSheet?.outcome === 'sell' && (
        <LoanSaleSheet loan={visibleSheet.loan} {...createSheetHandlers('loan.soldDone')} />
      )}
    </div>
  )
}

function CurrentLoansCard() {
  const { pick } = useUiLanguage()
  const { data: currentLoans } = useShopQuery('/api/v1/loans?status=out')
  const overdueCount = currentLoans?.filter((loan) => loan.overdue).length ?? 0
  return (
    <div className="card space-y-2 p-4">
      <div className="flex flex-wrap items-center gap-x-2">
        <span className="number text-4xl font-bold">
          {currentLoans ? formatNumber(currentLoans.length) : '…'}
        </span>
        <Text text={{ en: pick('loan.outCount', currentLoans?.length) }} bold />
        <HelpButton term="loan.outCount" />
      </div>
      {overdueCount > 0 && (
        <div className="flex items-center gap-1">
          <Badge tone="bad" text={{ en: `${overdueCount} ${pick('loan.overdue')}` }} />
          <HelpButton term="loan.overdue" />
        </div>
      )}
      <Text text="counter.loanHint" size="sm" tone="muted" />
    </div>
  )
}
