import {
  ArrowDownLeft,
  ArrowUpRight,
  Banknote,
  BookText,
  CalendarCheck,
  ClipboardCheck,
  Coins,
  Landmark,
  Scale,
  TrendingUp,
  Wallet,
} from 'lucide-react'
import { useNavigate } from 'react-router'
import type { CashAccountKind } from '../../../contract/ledger/accounts.ts'
import { sumOf } from '../../../contract/money.ts'
import { useCashAccountsQuery, useDashboardQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { wholeMoney } from '../../foundation/format/index.ts'
import {
  CardList,
  Figure,
  Figures,
  ListRow,
  LoadState,
  PageHeader,
  Text,
  tints,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

const links = [
  { key: 'cash', icon: Wallet, to: '/more/cash' },
  { key: 'payments', icon: Banknote, to: '/payments' },
  { key: 'customers', icon: ArrowDownLeft, to: '/khata?f=get' },
  { key: 'suppliers', icon: ArrowUpRight, to: '/khata?f=give' },
  { key: 'expenses', icon: Coins, to: '/expenses' },
  { key: 'close', icon: CalendarCheck, to: '/expenses' },
  { key: 'chart', icon: BookText, to: '/reports/ledger' },
  { key: 'books', icon: Scale, to: '/reports?tab=books' },
  { key: 'pnl', icon: TrendingUp, to: '/reports?tab=profit' },
  { key: 'audit', icon: ClipboardCheck, to: '/audit' },
] as const

const forManagers = ['chart', 'books', 'pnl']

/** The four figures that an owner asks for first, and the way to every screen about money. */
export function AccountsPage() {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const mayManage = useIsOwnerOrManager()
  return (
    <div className="space-y-4">
      <div>
        <PageHeader title="acct.title" help="acct.page" />
        <Text text="acct.hint" tone="muted" />
      </div>
      <MoneyFigures />
      <CardList>
        {links
          .filter(({ key }) => mayManage || !forManagers.includes(key))
          .map(({ key, icon: Icon, to }) => (
            <ListRow
              key={key}
              whole
              icon={<Icon size={20} />}
              iconTone={tints.plain}
              title={pick(`acct.t.${key}`)}
              onClick={() => navigate(to)}
            />
          ))}
      </CardList>
    </div>
  )
}

function MoneyFigures() {
  const navigate = useNavigate()
  const { data: accounts, error, refetch } = useCashAccountsQuery()
  const khatas = useDashboardQuery()
  if (!accounts) return <LoadState error={error} retry={refetch} />

  const held = (counts: (kind: CashAccountKind) => boolean) =>
    sumOf(accounts, ({ kind, balance }) => (counts(kind) ? (balance ?? 0) : 0))
  // Cheques and money from abroad are not in the bank yet.
  const inBank = held((kind) => !['cash', 'cheque', 'remittance'].includes(kind))
  const figures = [
    {
      label: 'acct.cash',
      icon: Wallet,
      tone: 'ok',
      amount: held((kind) => kind === 'cash'),
      to: '/more/cash',
    },
    { label: 'acct.bank', icon: Landmark, tone: 'khata', amount: inBank, to: '/more/cash' },
    {
      label: 'counter.toGet',
      icon: ArrowDownLeft,
      tone: 'receivable',
      amount: khatas.data?.receivable,
      to: '/khata?f=get',
    },
    {
      label: 'counter.toGive',
      icon: ArrowUpRight,
      tone: 'payable',
      amount: khatas.data?.payable,
      to: '/khata?f=give',
    },
  ] as const
  return (
    <>
      <Figures columns={2}>
        {figures.map(({ label, icon: Icon, tone, amount, to }) => (
          <Figure
            key={label}
            label={label}
            icon={<Icon size={16} />}
            tone={tone}
            value={amount === undefined ? undefined : wholeMoney(amount)}
            onClick={() => navigate(to)}
          />
        ))}
      </Figures>
      {!khatas.data && khatas.error && <LoadState error={khatas.error} retry={khatas.refetch} />}
    </>
  )
}
