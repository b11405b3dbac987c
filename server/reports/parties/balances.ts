import { sumOf, toRupees } from '../../../contract/money.ts'
import type { PartyKind } from '../../../contract/parties.ts'
import type { BalanceGroup, OpenBalances } from '../../../contract/reports/parties.ts'
import type { BalanceView } from '../../../contract/reports/values.ts'
import { normalizeText, splitSearch } from '../../../contract/search.ts'
import type { Transaction } from '../../core/database/database.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../../core/http/requests.ts'
import { listOpenItems, type OpenItem } from './open-items.ts'

/** Lists what exactly is still owed: on which phone, bill or repair, and by whom. */
export const openBalances = defineRoutes((on) => {
  on.get('/balances', { who: ownerOrManager }, readOpenBalances)
})

/** The kinds of party in each view. Another shop is in two views, because it both buys and sells. */
const kindsByView: Record<Exclude<BalanceView, 'imei'>, PartyKind[]> = {
  customer: ['customer', 'shop'],
  dealer: ['supplier', 'shop'],
  technician: ['technician'],
}

async function readOpenBalances(
  tx: Transaction,
  { shop }: Asker,
  { view, direction, q }: RequestTo<'GET /balances'>,
): Promise<OpenBalances> {
  const searchWords = q && splitSearch(q)
  const matchingItems = (await listOpenItems(tx, shop)).filter(
    (openItem) =>
      (view === 'imei' || kindsByView[view].some((kind) => openItem.party.kinds.includes(kind))) &&
      (!direction || openItem.item.direction === direction) &&
      (!searchWords || matchesWords(openItem, searchWords)),
  )
  const groups = new Map<string, Heading & { members: OpenItem[] }>()
  for (const openItem of matchingItems) {
    const heading = view === 'imei' ? phoneHeading(openItem) : partyHeading(openItem)
    groups.get(heading.key)?.members.push(openItem) ??
      groups.set(heading.key, { ...heading, members: [openItem] })
  }
  // Sort phones before parties, and large amounts before small ones.
  const sortedGroups = [...groups.values()]
    .map(({ key, label, sub, members }) => ({
      key,
      label,
      sub,
      parties: [...new Set(members.map(({ party }) => party))].map(({ name }) => ({ name })),
      ...sumToGetAndToGive(members),
      items: members.map(({ item }) => item),
    }))
    .sort(
      (a, b) =>
        Number(isPartyGroup(a)) - Number(isPartyGroup(b)) ||
        b.get + b.give - (a.get + a.give) ||
        (a.key < b.key ? -1 : 1),
    )
  return { totals: sumToGetAndToGive(matchingItems), groups: sortedGroups }
}

function matchesWords({ party, units, item }: OpenItem, searchWords: string[]) {
  // Skip items without a document number. Most open items have none, and preparing their text for the search takes time.
  const documentText = item.no && normalizeText([item.no, ...units.flat()].join(' '))
  return searchWords.every((word) => party.searched_text.includes(word) || documentText?.includes(word))
}

const isPartyGroup = ({ key, items }: BalanceGroup) => key === items[0]?.party_id

type Heading = Pick<BalanceGroup, 'key' | 'label' | 'sub'>

const partyHeading = ({ party }: OpenItem): Heading => ({
  key: party.id,
  label: party.name,
  sub: party.phone_or_city,
})

/** A bill with several phones is listed once, in the group `unallocated`, not under each of its phones. */
function phoneHeading(openItem: OpenItem): Heading {
  if (openItem.units.length > 1) return { key: 'unallocated', label: '', sub: null }
  const [imei, , model = null] = openItem.units[0] ?? []
  return imei ? { key: imei, label: imei, sub: model } : partyHeading(openItem)
}

const sumToGetAndToGive = (items: OpenItem[]) => ({
  get: toRupees(sumOf(items, ({ paisa }) => Math.max(0, paisa))),
  give: toRupees(sumOf(items, ({ paisa }) => Math.max(0, -paisa))),
})
