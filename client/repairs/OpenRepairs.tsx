import { useNavigate } from 'react-router'
import { amountOfJob } from '../../contract/repairs/values.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { CardList, Facts, ListRow, Section } from '../foundation/kit/index.ts'
import { LtrText, PromisedDay, RepairStatusChip, WholeNumber } from './record.tsx'

/** Lists the phones of a customer that are in the shop for repair, on his page. */
export function OpenRepairs({ party }: { party: string }) {
  const navigate = useNavigate()
  const { data: jobs = [] } = useShopQuery(`/api/v1/repairs?open_only=true&party_id=${party}`)
  return (
    jobs.length > 0 && (
      <Section title="repair.title" help="repair.page">
        <CardList>
          {jobs.map((job) => (
            <ListRow
              key={job.id}
              whole
              title={job.device_desc}
              sub={
                <Facts>
                  <LtrText>{job.no}</LtrText>
                  {job.promised_at && <PromisedDay {...job} />}
                </Facts>
              }
              right={
                <span className="flex flex-col items-end gap-1">
                  <RepairStatusChip {...job} />
                  <WholeNumber value={amountOfJob(job)} />
                </span>
              }
              onClick={() => navigate(`/repairs/${job.id}`)}
            />
          ))}
        </CardList>
      </Section>
    )
  )
}
