import { useNavigate } from 'react-router'
import { queryString, useShopQuery } from '../../foundation/connection/queries.ts'
import { useHasGoods, usePartiesQuery } from '../../foundation/connection/reads.ts'
import { CardList, EmptyNote, ListRow, PartyBalance, Section } from '../../foundation/kit/index.ts'
import { DeviceRow } from './DeviceRow.tsx'

const mostShown = 10

interface Props {
  q: string
  /** What the list holds itself. */
  not: 'units' | 'items'
  /** It found something too. */
  isAfterList?: boolean
}

/**
 * The people and the other goods that have the typed name, after a list or in its place: the home screen has one search for
 * all of them, and who looks for Rana must not end at a phone that was bought from one.
 */
export function FoundElsewhere({ q, not, isAfterList = false }: Props) {
  const navigate = useNavigate()
  const query = queryString({ q, limit: mostShown })
  const search = { search: true }
  const { data: people = [] } = usePartiesQuery({ q })
  // Also in place of an empty list of stock: a phone that was sold comes back, and is known by the end of its IMEI.
  const { data: units = [] } = useShopQuery(
    not === 'items' || !isAfterList ? `/api/v1/devices${query}` : null,
    search,
  )
  const { data: items = [] } = useShopQuery(
    useHasGoods('accessories') && not === 'units' ? `/api/v1/accessories${queryString({ q })}` : null,
    search,
  )
  if (!people.length && !units.length && !items.length) {
    return isAfterList ? null : <EmptyNote text="common.nothingFound" />
  }
  const foundUnits = units.length > 0 && (
    <Section title="stock.title">
      <CardList>
        {units.map((unit) => (
          <DeviceRow key={unit.id} d={unit} onClick={() => navigate(`/stock/${unit.id}`)} />
        ))}
      </CardList>
    </Section>
  )
  return (
    <div data-testid="found-elsewhere" className="space-y-4">
      {not === 'units' && foundUnits}
      {people.length > 0 && (
        <Section title="party.title">
          <CardList>
            {people.slice(0, mostShown).map(({ id, name, phone, balance }) => (
              <ListRow
                key={id}
                whole
                title={name}
                sub={phone && <span className="number">{phone}</span>}
                right={<PartyBalance value={balance} />}
                onClick={() => navigate(`/parties/${id}`)}
              />
            ))}
          </CardList>
        </Section>
      )}
      {not === 'items' && foundUnits}
      {items.length > 0 && (
        <Section title="acc.title">
          <CardList>
            {items.slice(0, mostShown).map(({ id, name, variant, qty }) => (
              <ListRow
                key={id}
                whole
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
