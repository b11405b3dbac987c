/*
 * Gives an entry page to the shop's money: four figures on top, then links to the pages with the
 * details. `AccountsPage` draws the links from a fixed table, filtered by what the user may see,
 * and doesn't wait for any data. `MoneyFigures` loads its numbers separately from two queries, so
 * a failure there leaves the links usable.
 */
import {
  ArrowDownLeft,
  ArrowUpRight,
  Banknote,
  BookText,
  CalendarCheck,
  ClipboardCheck,
  Coins,
  Landmark,
  type LucideIcon,
  Scale,
  TrendingUp,
  Wallet,
} from 'lucide-react'
import { useNavigate } from 'react-router'
import type { CashAccountKind } from '../../../contract/money/accounts.ts'
import { bankKinds } from '../../../contract/money/books.ts'
import { sumOf } from '../../../contract/money.ts'
import { managerRoles } from '../../../contract/users/roles.ts'
import { useCashAccountsQuery, useDashboardQuery } from '../../foundation/connection/reads.ts'
import { formatWithMinus, withCurrency } from '../../foundation/format/index.ts'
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
import { useVisibilityFilter, type Visibility } from '../../foundation/visibility.ts'
import type { TextKey } from '../../texts/index.ts'

/**
 * The fields inherited from `Visibility` are what the filter looks at. Here that is `roles`, which
 * the entries for managers set.
 */
interface AccountsLink extends Visibility {
  text: TextKey
  icon: LucideIcon
  to: string
}

/**
 * The list is shown in this order. `text` is also the React key and must stay unique, while `to`
 * may repeat: expenses and the daily close both lead to `/expenses`.
 */
const links: AccountsLink[] = [
  { text: 'acct.t.cash', icon: Wallet, to: '/more/cash' },
  { text: 'acct.t.payments', icon: Banknote, to: '/payments' },
  { text: 'acct.t.customers', icon: ArrowDownLeft, to: '/khata?f=get' },
  { text: 'acct.t.suppliers', icon: ArrowUpRight, to: '/khata?f=give' },
  { text: 'acct.t.expenses', icon: Coins, to: '/expenses' },
  { text: 'acct.t.close', icon: CalendarCheck, to: '/expenses' },
  { text: 'acct.t.chart', icon: BookText, to: '/reports/ledger', roles: managerRoles },
  { text: 'acct.t.books', icon: Scale, to: '/reports?tab=books', roles: managerRoles },
  { text: 'acct.t.pnl', icon: TrendingUp, to: '/reports?tab=profit', roles: managerRoles },
  { text: 'acct.t.audit', icon: ClipboardCheck, to: '/audit' },
]

/** Shows the four most important figures about the shop's money, with links to all pages about money. */
export function AccountsPage() {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // `useVisibilityFilter` is a hook that returns the test for `filter`. It is therefore called
  // once per render, and not once for each link.
  return (
    <div className="space-y-4">
      <div>
        <PageHeader title="acct.title" help="acct.page" />
        <Text text="acct.hint" tone="muted" />
      </div>
      <MoneyFigures />
      <CardList>
        {links.filter(useVisibilityFilter()).map(({ text, icon: Icon, to }) => (
          <ListRow
            key={text}
            wrap
            icon={<Icon size={20} />}
            iconTone={tints.plain}
            title={pick(text)}
            onClick={() => navigate(to)}
          />
        ))}
      </CardList>
    </div>
  )
}

/**
 * The cash accounts are required, the dashboard is not. Until the accounts arrive, a loading or
 * error state replaces all four figures. The dashboard supplies just two of them and may come
 * later.
 */
function MoneyFigures() {
  const navigate = useNavigate()
  const { data: accounts, error, refetch } = useCashAccountsQuery()
  const dashboard = useDashboardQuery()
  // Both queries are started above this line, so the dashboard already loads while the accounts
  // are still awaited.
  if (!accounts) return <LoadState error={error} retry={refetch} />

  // Adds up the balances of the accounts whose kind is listed. With cash accounts of 500 and 200
  // and a bank account of 2000, `sumBalances('cash')` gives 700. An account without a balance
  // counts as 0, and so does a kind without accounts.
  const sumBalances = (...kinds: CashAccountKind[]) =>
    sumOf(accounts, ({ kind, balance }) => (kinds.includes(kind) ? (balance ?? 0) : 0))
  // The last two amounts are undefined until the dashboard has loaded. They are kept that way,
  // because a 0 would claim that nobody owes anything.
  const figures = [
    {
      label: 'acct.cash',
      icon: Wallet,
      tone: 'ok',
      amount: sumBalances('cash'),
      to: '/more/cash',
    },
    {
      label: 'acct.bank',
      icon: Landmark,
      tone: 'khata',
      amount: sumBalances(...bankKinds),
      to: '/more/cash',
    },
    {
      label: 'counter.toGet',
      icon: ArrowDownLeft,
      tone: 'receivable',
      amount: dashboard.data?.receivable,
      to: '/khata?f=get',
    },
    {
      label: 'counter.toGive',
      icon: ArrowUpRight,
      tone: 'payable',
      amount: dashboard.data?.payable,
      to: '/khata?f=give',
    },
  ] as const
  // An undefined amount is passed on without formatting. The error appears only if there is no
  // dashboard data at all: if a later reload fails, the figures already loaded stay without a
  // message.
  return (
    <>
      <Figures columns={2}>
        {figures.map(({ label, icon: Icon, tone, amount, to }) => (
          <Figure
            key={label}
            label={label}
            icon={<Icon size={16} />}
            tone={tone}
            value={amount === undefined ? undefined : withCurrency(formatWithMinus(amount))}
            onClick={() => navigate(to)}
          />
        ))}
      </Figures>
      {!dashboard.data && dashboard.error && <LoadState error={dashboard.error} retry={dashboard.refetch} />}
    </>
  )
}
