import { useNavigate } from 'react-router'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { CardList, ListRow, Section } from '../../foundation/kit/index.ts'
import { LoanBadge } from './LoanCard.tsx'

/** On a person's page: what he has of the shop's, also where his khata is clear. */
export function LoanedPhones({ party }: { party: string }) {
  const navigate = useNavigate()
  const { data: out = [] } = useShopQuery('/api/v1/loans?status=out')
  const his = out.filter((loan) => loan.party_id === party)
  return (
    his.length > 0 && (
      <Section title="loan.title" help="loan.page">
        <CardList>
          {his.map((loan) => (
            <ListRow
              key={loan.id}
              whole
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
