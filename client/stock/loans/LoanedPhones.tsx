import { useNavigate } from 'react-router'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { CardList, ListRow, Section } from '../../foundation/kit/index.ts'
import { LoanBadge } from './LoanCard.tsx'

/** Lists the phones that a party has on amanat, on his page. He may have some even if he owes nothing on his khata. */
export function LoanedPhones({ partyId }: { partyId: string }) {
  const navigate = useNavigate()
  const { data: currentLoans = [] } = useShopQuery('/api/v1/loans?status=out')
  const partyLoans = currentLoans.filter((loan) => loan.party_id === partyId)
  return (
    partyLoans.length > 0 && (
      <Section title="loan.title" help="loan.page">
        <CardList>
          {partyLoans.map((loan) => (
            <ListRow
              key={loan.id}
              wrap
              title={loan.device_label}
              sub={<span className="number">{loan.imei1}</span>}
              right={<LoanBadge loan={loan} />}
              onClick={() => navigate('/loans')}
            />
          ))}
        </CardList>
      </Section>
    )
  )
}
