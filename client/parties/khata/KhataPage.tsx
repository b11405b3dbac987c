import { HandCoins, MessageCircle, Scale, UserPlus, Wallet } from 'lucide-react'
import { memo, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { Direction } from '../../../contract/money/payments.ts'
import type { Party } from '../../../contract/parties.ts'
import { useDashboardQuery, usePartiesQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useDebouncedText } from '../../foundation/debouncedText.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { formatWhole } from '../../foundation/format/index.ts'
import { useHistoryState } from '../../foundation/historyState.ts'
import {
  BottomBar,
  BottomSheet,
  balanceTone,
  Column,
  Columns,
  Figures,
  ListRow,
  PageHeader,
  SearchBox,
  SquareButton,
  Text,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { LabelExplanation } from '../../foundation/text/gloss.tsx'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { PartyForm } from '../PartyForm.tsx'
import { partyFacts } from '../partyFacts.tsx'
import { PaymentSheet } from '../payments/PaymentSheet.tsx'
import { type BalanceSide, BalanceTile } from './BalanceTile.tsx'

/** Lists all parties with an open balance, with the totals that the shop will receive and has to pay. */
export function KhataPage() {
  const navigate = useNavigate()
  const mayManage = useIsOwnerOrManager()
  const [side, setSide] = useSideFromUrl()
  const [search, setSearch] = useHistoryState('q', '')
  const q = useDebouncedText(search)
  const partiesQuery = usePartiesQuery(q ? { q } : { with_balance: true })
  const { data: totals } = useDashboardQuery()
  const [sheet, setSheet] = useState<Direction | 'newPerson'>()

  const debtors = partiesQuery.data?.filter(({ balance }) => balance > 0)
  const creditors = partiesQuery.data?.filter(({ balance }) => balance < 0)
  // Whether the list contains everybody with a balance, and not only the results of a search. Only then can the people be
  // counted.
  const isFullList = !search && !partiesQuery.isPlaceholderData
  const shownParties = side === 'get' ? debtors : side === 'give' ? creditors : partiesQuery.data
  return (
    <>
      <PageHeader
        title="counter.khataTitle"
        help="khata"
        right={
          <>
            {mayManage && (
              <SquareButton
                icon={<Scale size={22} />}
                text="bal.short"
                label="bal.title"
                onClick={() => navigate('/balances')}
              />
            )}
            <ExportButtons path="/api/v1/exports/khata" name="udhaar-khata" />
            <SquareButton
              icon={<MessageCircle size={22} />}
              text="remind.short"
              label="remind.title"
              onClick={() => navigate('/khata/reminders')}
            />
            <SquareButton
              icon={<UserPlus size={22} />}
              text="counter.newPerson"
              onClick={() => setSheet('newPerson')}
            />
          </>
        }
      />
      <Columns split="narrow-wide">
        <Column isSticky>
          <Figures columns={2}>
            <BalanceTile
              side="get"
              total={totals?.receivable}
              peopleCount={isFullList ? debtors?.length : undefined}
              chosenSide={side}
              onChoose={setSide}
            />
            <BalanceTile
              side="give"
              total={totals?.payable}
              peopleCount={isFullList ? creditors?.length : undefined}
              chosenSide={side}
              onChoose={setSide}
            />
          </Figures>
          <SearchBox
            value={search}
            onChange={setSearch}
            placeholder="party.searchPlaceholder"
            help="common.search"
          />
        </Column>
        <Column>
          <VirtualRows
            rows={shownParties}
            error={partiesQuery.error}
            retry={partiesQuery.refetch}
            empty="counter.nobody"
            keyOf={({ id }) => id}
          >
            {(party) => <KhataRow party={party} />}
          </VirtualRows>
          <PaymentButtons onChoose={setSheet} />
        </Column>
      </Columns>
      {(sheet === 'in' || sheet === 'out') && (
        <PaymentSheet direction={sheet} onClose={() => setSheet(undefined)} />
      )}
      <BottomSheet open={sheet === 'newPerson'} onClose={() => setSheet(undefined)} title="counter.newPerson">
        <PartyForm onDone={({ id }) => navigate(`/parties/${id}`)} />
      </BottomSheet>
    </>
  )
}

/** The side that the list shows. It is saved in the URL, so that the figures on the home screen can link to it. */
function useSideFromUrl() {
  const [params, setParams] = useSearchParams()
  const filterParam = params.get('f')
  const side: BalanceSide | undefined =
    filterParam === 'get' || filterParam === 'give' ? filterParam : undefined
  return [
    side,
    (newSide?: BalanceSide) => setParams(newSide ? { f: newSide } : {}, { replace: true }),
  ] as const
}

// Memoized, so that scrolling through thousands of parties renders each row only once.
const KhataRow = memo(({ party }: { party: Party }) => {
  const { ur, pick } = useUiLanguage()
  const navigate = useNavigate()
  const { id, name, balance } = party
  const tone = balanceTone(balance)
  const badgeClass = balance > 0 ? 'bg-receivable-tint' : balance < 0 ? 'bg-payable-tint' : 'bg-ground'
  return (
    <ListRow
      icon={
        <span
          className={`grid size-10 place-items-center rounded-full text-lg font-bold ${badgeClass} ${tone}`}
        >
          {[...name][0]?.toUpperCase()}
        </span>
      }
      iconTone=""
      wrap
      title={name}
      sub={partyFacts(party)}
      right={
        balance !== 0 && (
          <span className={`flex shrink-0 flex-col items-end ${tone}`}>
            <span className="number font-bold">{formatWhole(balance)}</span>
            <span
              className={`max-w-24 @xl/list:max-w-none text-end text-xs text-balance ${ur ? 'urdu leading-[1.7]' : 'leading-tight'}`}
            >
              {pick(balance > 0 ? 'counter.owesMe' : 'counter.iOwe')}
            </span>
          </span>
        )
      }
      onClick={() => navigate(`/parties/${id}`)}
    />
  )
})

/** The payment buttons. They stay at the bottom of the screen, however long the list is. */
function PaymentButtons({ onChoose }: { onChoose: (direction: Direction) => void }) {
  const buttonClass =
    'flex-1 self-stretch rounded-control border px-2.5 py-2 text-start tracking-tight transition hover:shade active:scale-[0.985]'
  return (
    <BottomBar>
      <button
        type="button"
        onClick={() => onChoose('in')}
        className={`${buttonClass} border-transparent bg-emerald text-white`}
      >
        <span className="flex items-center gap-2">
          <Wallet size={22} className="shrink-0" />
          <Text text="counter.gotMoney" tone="inherit" bold />
        </span>
        <LabelExplanation k="say.gotShort" />
      </button>
      <button
        type="button"
        onClick={() => onChoose('out')}
        className={`${buttonClass} border-line bg-surface text-ink`}
      >
        <span className="flex items-center gap-2">
          <HandCoins size={22} className="shrink-0 text-payable" />
          <Text text="counter.gaveMoney" tone="inherit" bold />
        </span>
        <LabelExplanation k="say.gaveShort" className="text-muted" />
      </button>
    </BottomBar>
  )
}
