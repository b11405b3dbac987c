import type { CashAccount } from '../../contract/money/accounts.ts'
import type { Party } from '../../contract/parties.ts'
import { createSeededRandom } from '../demo/seeded-random.ts'
import type { Shop } from './shop.ts'
import type { Measure } from './timing.ts'

type KhataShop = Awaited<ReturnType<typeof openKhataShop>>

/** Reads the records of a shop that was filled by `fill-khatas.ts`. `busiest`: the id of the party with the most payments. */
export async function openKhataShop(shop: Shop) {
  const random = createSeededRandom('desk')
  const parties = await shop.read<Party[]>('/parties')
  const [drawer] = await shop.read<CashAccount[]>('/ledger/accounts')
  return {
    ...shop,
    drawer: drawer!.id,
    busiest: parties.find(({ name }) => name === 'Customer 1')!.id,
    somePartyId: () => random.pick(parties).id,
  }
}

/** Loads a person's page, as a screen does: with four parallel requests. */
export const openParty = ({ open }: Shop, id: string) =>
  open(
    `/parties/${id}`,
    `/ledger/parties/${id}/statement`,
    `/payments/lending/${id}`,
    `/ledger/parties/${id}/opening-balances`,
  )

export const savePayment = ({ ask, somePartyId }: Pick<KhataShop, 'ask' | 'somePartyId'>) =>
  ask('/payments', { party_id: somePartyId(), direction: 'in', amount: 1_250 })

/** The targets are the times that these requests took before the server had goods and bills. They must not get slower. */
// biome-ignore format: a table
export const khataMeasures: Measure<KhataShop>[] = [
  { name: 'a payment is saved', target: 10.5, work: savePayment },
  { name: "a person's page (4 requests)", target: 10.3, work: (shop) => openParty(shop, shop.somePartyId()) },
  { name: "the busiest person's page", target: 46.3, work: (shop) => openParty(shop, shop.busiest) },
  { name: 'the whole list of people', target: 67.1, work: ({ ask }) => ask('/parties') },
  { name: 'people whose khata is open', target: 73.3, work: ({ ask }) => ask('/parties?with_balance=true') },
  { name: 'a search by some digits of a phone', target: 14.3, work: ({ ask }) => ask('/parties?q=31279') },
  { name: "the home screen's figures", target: 8.1, work: ({ ask }) => ask('/reports/dashboard') },
  { name: 'the list of payments', target: 24.6, work: ({ ask }) => ask('/payments') },
  { name: "the drawer's book", target: 20.1, work: ({ ask, drawer }) => ask(`/ledger/accounts/${drawer}/book`) },
  { name: 'who is to be reminded', target: 26.2, work: ({ ask }) => ask('/notifications/reminders?min_days=15') },
]
