import { useNavigate } from 'react-router'
import type { Party } from '../../../contract/parties.ts'
import { queryString, useShopQuery } from '../../foundation/connection/queries.ts'
import { arePartiesLoaded, useHasGoods, usePartiesQuery } from '../../foundation/connection/reads.ts'
import { digitsOnly } from '../../foundation/format/index.ts'
import { CardList, EmptyNote, InlineButton, ListRow, Section } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { PartyRow } from '../../parties/PartyRow.tsx'
import { DeviceRow } from './DeviceRow.tsx'

const maxRows = 10

/** Whether the user may be searching for a person. A few digits are probably the end of an IMEI. */
const canBePersonSearch = (q: string) => /\p{L}/u.test(q) || digitsOnly(q).length >= 10

/** Returns the people who match the search text. */
export function useMatchingPeople(q: string): { matches: Party[]; isSettled: boolean } {
  const searchesPeople = canBePersonSearch(q)
  const people = usePartiesQuery(searchesPeople ? { q, as_written: true } : null)
  if (!searchesPeople) return { matches: [], isSettled: true }
  return {
    matches: people.data ?? [],
    isSettled: Boolean(people.data || people.error) && arePartiesLoaded(people),
  }
}

/**
 * Shows matching people above the goods. Otherwise a search for a dealer would only show the hundreds of phones that were bought
 * from him.
 */
export function MatchingPeople({ q }: { q: string }) {
  const navigate = useNavigate()
  const { matches } = useMatchingPeople(q)
  if (!matches.length) return null
  const remainingCount = matches.length - 3
  return (
    <div data-testid="found-people">
      <Section title="party.title">
        <CardList>
          {matches.slice(0, 3).map((party) => (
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
    </div>
  )
}

interface Props {
  q: string
  /** What the page itself lists, so that it isn't shown twice. */
  pageGoods: 'units' | 'items'
  /** The page's own list has results. */
  isAfterList?: boolean
}

/** Shows other goods and people that match the search, because users search for everything in the same field. */
export function OtherMatches({ q, pageGoods, isAfterList = false }: Props) {
  const navigate = useNavigate()
  const query = queryString({ q, limit: maxRows })
  const searchOptions = { search: true }
  const { data: people = [] } = usePartiesQuery({ q, as_written: true })
  // If nothing in stock matches, also find units that were sold: a customer may bring one back.
  const { data: units = [] } = useShopQuery(
    pageGoods === 'items' || !isAfterList ? `/api/v1/devices${query}` : null,
    searchOptions,
  )
  const { data: items = [] } = useShopQuery(
    useHasGoods('accessories') && pageGoods === 'units' ? `/api/v1/accessories${queryString({ q })}` : null,
    searchOptions,
  )
  // `MatchingPeople` already shows these people above the list.
  const otherPeople = canBePersonSearch(q) ? [] : people
  if (!otherPeople.length && !units.length && !items.length) {
    return isAfterList || people.length ? null : <EmptyNote text="common.nothingFound" />
  }
  const unitsSection = units.length > 0 && (
    <Section title="stock.title">
      <CardList>
        {units.map((unit) => (
          <DeviceRow key={unit.id} unit={unit} onClick={() => navigate(`/stock/${unit.id}`)} />
        ))}
      </CardList>
    </Section>
  )
  return (
    <div data-testid="found-elsewhere" className="space-y-4">
      {pageGoods === 'units' && unitsSection}
      {otherPeople.length > 0 && (
        <Section title="party.title">
          <CardList>
            {otherPeople.slice(0, maxRows).map((party) => (
              <PartyRow key={party.id} party={party} onClick={() => navigate(`/parties/${party.id}`)} />
            ))}
          </CardList>
        </Section>
      )}
      {pageGoods === 'items' && unitsSection}
      {items.length > 0 && (
        <Section title="acc.title">
          <CardList>
            {items.slice(0, maxRows).map(({ id, name, variant, qty }) => (
              <ListRow
                key={id}
                wrap
                title={name}
                sub={variant}
                right={<span className="number">{qty}</span>}
                onClick={() => navigate(`/accessories/${id}`)}
              />
            ))}
          </CardList>
        </Section>
      )}
    </div>
  )
}
