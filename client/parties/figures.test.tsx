import { DayClosePreview } from '../../contract/money/expenses.ts'
import { LendingSummary } from '../../contract/money/payments.ts'
import { DashboardFigures } from '../../contract/reports/dashboard.ts'
import { OpenBalances, PartyJourney, PartyModel, PartyUnits } from '../../contract/reports/parties.ts'
import { InstallmentRow } from '../../contract/trade/installments.ts'
import { aFullRecord } from '../testing/blank.ts'
import { testFigures } from '../testing/figures.ts'
import { aParty } from '../testing/records.ts'
import { BalancesPage } from './balances/BalancesPage.tsx'
import { DayCloseSheet } from './expenses/DayCloseSheet.tsx'
import { ExpensesPage } from './expenses/ExpensesPage.tsx'
import { InstallmentsPage } from './installments/InstallmentsPage.tsx'
import { PartyJourneySection } from './journey/PartyJourneySection.tsx'
import { KhataPage } from './khata/KhataPage.tsx'
import { LendingSection } from './lending/LendingSection.tsx'
import { PartyPhonesSection } from './phones/PartyPhonesSection.tsx'

const ali = aParty()

testFigures({
  'the journey of a person': {
    page: <PartyJourneySection party={ali} />,
    answers: { 'GET /shop-audit/parties/:id/journey': aFullRecord(PartyJourney) },
    figures: {
      'Phones sold to them': 'sold.phones',
      'bills · Rs. ': 'sold.value',
      'Phones bought from them': 'bought.phones',
      '1006 bills · Rs. ': 'bought.value',
      'Received from themRs. ': 'money.received_total',
      'at the counter ': 'money.received_at_counter',
      '1011 · later ': 'money.received_later',
      'Paid to themRs. ': 'money.paid_total',
      '1014 · later ': 'money.paid_later',
      'Profit on sales to themRs. ': 'sold.profit',
      'Profit on phones from themRs. ': 'bought.sourced_profit',
      'refunded ': 'money.refunded_to_them',
      'Balance nowRs. ': 'balance_as_of',
    },
  },
  'the len-den of a person': {
    page: <LendingSection party={ali} />,
    answers: { 'GET /payments/lending/:party_id': aFullRecord(LendingSummary) },
    figures: {
      'They owe us (lene hain)Rs. ': 'lending',
      'Given (de diye)': 'lent',
      'Taken (le liye)': 'borrowed',
      'Bills, old balance': 'bills',
      'Adjust against billsLen-den ki raqam ko is ke bills ke sath barabar karein; koi naya paisa nahi hilta.Rs. ':
        'settle.in.amount',
      'sale billsRs. ': 'settle.out.amount',
    },
  },
  'the phones of a person': {
    page: <PartyPhonesSection party={ali} />,
    answers: {
      'GET /parties/:id/units': aFullRecord(PartyUnits, {
        models: [
          aFullRecord(PartyModel, { role: 'sold_to' }),
          aFullRecord(PartyModel, { role: 'bought_from', count: 7, agreed: 70_000, open: 700 }),
        ],
      }),
    },
    figures: {
      'Bought from them7 · ': 'models.1.agreed',
      'Sold to them1001 · ': 'models.0.agreed',
      'Still to pay (dene baqi)Rs. ': 'models.1.open',
      'Still to get (lene baqi)Rs. ': 'models.0.open',
      'to give 700 · to get ': 'models.0.open',
    },
  },
  'the open balances': {
    page: <BalancesPage />,
    answers: { 'GET /balances': aFullRecord(OpenBalances) },
    figures: {
      'To get (lene hain)': 'totals.get',
      'To give (dene hain)': 'totals.give',
      TechnicianGet: 'groups.0.get',
      '1003Give': 'groups.0.give',
    },
  },
  'the khata': {
    page: <KhataPage />,
    answers: {
      'GET /reports/dashboard': aFullRecord(DashboardFigures),
      'GET /parties': [7, -8, -9].map((balance) => aParty({ id: `${balance}`, balance })),
    },
    figures: {
      'I will get (lene hain)': 'receivable',
      '1 personI have to give (dene hain)': 'payable',
    },
  },
  'the cash of today': {
    page: <ExpensesPage />,
    answers: { 'GET /expenses/day-close/preview': aFullRecord(DayClosePreview) },
    figures: {
      'Cash inRs. ': 'cash_in',
      'Cash outRs. ': 'cash_out',
      'Expected in drawerRs. ': 'expected',
      'Since midnight: Rs. ': 'since_midnight',
    },
  },
  'the count of the cash': {
    page: <DayCloseSheet countedAmount="" onCount={() => {}} onDayClosed={() => {}} onClose={() => {}} />,
    answers: { 'GET /expenses/day-close/preview': aFullRecord(DayClosePreview, { closed: false }) },
    figures: {
      'Opening cashRs. ': 'opening',
      'Cash inRs. ': 'cash_in',
      'Cash outRs. ': 'cash_out',
    },
  },
  'the list of installments': {
    page: <InstallmentsPage />,
    answers: { 'GET /installments': [aFullRecord(InstallmentRow)] },
    figures: { '/1001 · Left ': '0.remaining', 'Late by 1007 days': '0.next_amount' },
  },
})
