import { sumOf, toRupees } from '../../../contract/money.ts'
import type { PartyKind } from '../../../contract/parties.ts'
import type { BalanceGroup, OpenBalances } from '../../../contract/reports/parties.ts'
import type { BalanceView } from '../../../contract/reports/values.ts'
import { normalizeText, splitSearch } from '../../../contract/search.ts'
import type { Transaction } from '../../core/database/database.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../../core/http/requests.ts'
import { listOpenAmounts, type OpenAmount } from './open-amounts.ts'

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
  const matchingAmounts = (await listOpenAmounts(tx, shop)).filter(
    (openAmount) =>
      (view === 'imei' || kindsByView[view].some((kind) => openAmount.party.kinds.includes(kind))) &&
      (!direction || openAmount.answerRow.direction === direction) &&
      (!searchWords || matchesWords(openAmount, searchWords)),
  )
  const groups = new Map<string, Heading & { members: OpenAmount[] }>()
  for (const openAmount of matchingAmounts) {
    const heading = view === 'imei' ? phoneHeading(openAmount) : partyHeading(openAmount)
    groups.get(heading.key)?.members.push(openAmount) ??
      groups.set(heading.key, { ...heading, members: [openAmount] })
  }
  // Sort phones before parties, and large amounts before small ones.
  const sortedGroups = [...groups.values()]
    .map(({ key, label, sub, members }) => ({
      key,
      label,
      sub,
      parties: [...new Set(members.map(({ party }) => party))].map(({ name }) => ({ name })),
      ...sumToGetAndToGive(members),
      items: members.map(({ answerRow }) => answerRow),
    }))
    .sort(
      (a, b) =>
        Number(isPartyGroup(a)) - Number(isPartyGroup(b)) ||
        b.get + b.give - (a.get + a.give) ||
        (a.key < b.key ? -1 : 1),
    )
  return { totals: sumToGetAndToGive(matchingAmounts), groups: sortedGroups }
}

function matchesWords({ party, units, answerRow }: OpenAmount, searchWords: string[]) {
  // Skip amounts without a document number. Most open amounts have none, and preparing their text for the search takes time.
  const documentText = answerRow.no && normalizeText([answerRow.no, ...units.flat()].join(' '))
  return searchWords.every((word) => party.searched_text.includes(word) || documentText?.includes(word))
}

const isPartyGroup = ({ key, items }: BalanceGroup) => key === items[0]?.party_id

type Heading = Pick<BalanceGroup, 'key' | 'label' | 'sub'>

const partyHeading = ({ party }: OpenAmount): Heading => ({
  key: party.id,
  label: party.name,
  sub: party.phone_or_city,
})

/** A bill with several phones is listed once, in the group `unallocated`, not under each of its phones. */
function phoneHeading(openAmount: OpenAmount): Heading {
  if (openAmount.units.length > 1) return { key: 'unallocated', label: '', sub: null }
  const [imei, , model = null] = openAmount.units[0] ?? []
  return imei ? { key: imei, label: imei, sub: model } : partyHeading(openAmount)
}

const sumToGetAndToGive = (openAmounts: OpenAmount[]) => ({
  get: toRupees(sumOf(openAmounts, ({ paisa }) => Math.max(0, paisa))),
  give: toRupees(sumOf(openAmounts, ({ paisa }) => Math.max(0, -paisa))),
})
