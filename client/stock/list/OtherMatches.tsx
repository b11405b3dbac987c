import { useNavigate } from 'react-router'
import type { Party } from '../../../contract/parties.ts'
import { queryString, useShopQuery } from '../../foundation/connection/queries.ts'
import { useDevicesQuery, useHasGoods, usePartiesQuery } from '../../foundation/connection/reads.ts'
import { digitsOnly, formatNumber } from '../../foundation/format/index.ts'
import {
  CardList,
  EmptyNote,
  InlineButton,
  ListRow,
  LoadState,
  Section,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { nameOf, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { PartyRow } from '../../parties/PartyRow.tsx'
import { DeviceRow } from './DeviceRow.tsx'

/** Whether the user may be searching for a person. A few digits are probably the end of an IMEI. */
const looksLikePersonSearch = (q: string) => /\p{L}/u.test(q) || digitsOnly(q).length >= 10

/** Returns the people who match the search text. */
function useMatchingPeople(q: string): Party[] {
  const searchesPeople = looksLikePersonSearch(q)
  // `as_written` leaves out people whose names only sound like the search text.
  const { data } = usePartiesQuery(searchesPeople ? { q, as_written: true } : null)
  return (searchesPeople && data) || []
}

const maxShownPeople = 3

/**
 * Shows matching people above the goods. Otherwise a search for a dealer would only show the hundreds of phones that were bought
 * from him.
 */
export function MatchingPeople({ q }: { q: string }) {
  const navigate = useNavigate()
  const matches = useMatchingPeople(q)
  if (!matches.length) return null
  const remainingCount = matches.length - maxShownPeople
  return (
    <Section title="party.title">
      <CardList>
        {matches.slice(0, maxShownPeople).map((party) => (
          <PartyRow key={party.id} party={party} onClick={() => navigate(`/parties/${party.id}`)} />
        ))}
      </CardList>
      {remainingCount > 0 && (
        <InlineButton
          text={withValues('party.morePeople', { n: remainingCount })}
          onClick={() => navigate(`/parties${queryString({ q })}`)}
        />
      )}
    </Section>
  )
}

/** Returns the accessories that match the search text. */
const useMatchingItems = (q: string) => {
  const hasItems = useHasGoods('accessories')
  return useShopQuery(hasItems && q ? `/api/v1/accessories${queryString({ q })}` : null, { search: true })
    .data
}

/** Shows matching accessories below the units: the home screen has one search for all goods. */
export function MatchingItems({ q }: { q: string }) {
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  const items = useMatchingItems(q)
  if (!items?.length) return null
  return (
    <Section title="acc.title">
      <VirtualRows rows={items} keyOf={({ id }) => id}>
        {(item) => (
          <ListRow
            wrap
            title={pick(nameOf(item))}
            sub={item.variant}
            right={<span className="number">{formatNumber(item.qty)}</span>}
            onClick={() => navigate(`/accessories/${item.id}`)}
          />
        )}
      </VirtualRows>
    </Section>
  )
}

/**
 * Shown if the search finds nothing in the list: units that the filters leave out, such as a sold one that a customer brings
 * back.
 */
export function UnitsOutsideFilters({ q }: { q: string }) {
  const navigate = useNavigate()
  const otherMatches = [...useMatchingPeople(q), ...(useMatchingItems(q) ?? [])]
  const { data: units, error, refetch } = useDevicesQuery({ q, limit: 10 })
  if (!units) return <LoadState error={error} retry={refetch} />
  if (!units.length) return otherMatches.length ? null : <EmptyNote text="common.nothingFound" />
  return (
    <CardList>
      {units.map((unit) => (
        <DeviceRow key={unit.id} unit={unit} onClick={() => navigate(`/stock/${unit.id}`)} />
      ))}
    </CardList>
  )
}
