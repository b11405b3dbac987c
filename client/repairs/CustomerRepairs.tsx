/*
 * Shows a customer's open repairs as rows that lead to the page of each repair. With no rows it
 * draws nothing, not even the heading.
 */
import { useNavigate } from 'react-router'
import { repairAmount } from '../../contract/repairs/values.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { CardList, Facts, ListRow, Section } from '../foundation/kit/index.ts'
import { LtrText, PromisedDay, RepairStatusChip, WholeNumber } from './record.tsx'

/** Lists the phones of a customer that are in the shop for repair, on his page. */
export function CustomerRepairs({ partyId }: { partyId: string }) {
  const navigate = useNavigate()
  // The empty default covers the time before there is data and also a failed request, so in both
  // cases the section is simply absent. The server does the filtering by party and by open state;
  // nothing is filtered again here.
  const { data: repairs = [] } = useShopQuery(`/api/v1/repairs?open_only=true&party_id=${partyId}`)
  return (
    repairs.length > 0 && (
      <Section title="repair.title" help="repair.page">
        <CardList>
          {repairs.map((repair) => (
            <ListRow
              key={repair.id}
              wrap
              title={repair.device_desc}
              sub={
                <Facts>
                  <LtrText>{repair.no}</LtrText>
                  {repair.promised_at && <PromisedDay {...repair} />}
                </Facts>
              }
              right={
                <span className="flex flex-col items-end gap-1">
                  <RepairStatusChip {...repair} />
                  <WholeNumber value={repairAmount(repair)} />
                </span>
              }
              onClick={() => navigate(`/repairs/${repair.id}`)}
            />
          ))}
        </CardList>
      </Section>
    )
  )
}
