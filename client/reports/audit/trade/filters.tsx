import { useEffect, useState } from 'react'
import type { AuditPayStatus, AuditSales } from '../../../../contract/reports/audit-trade.ts'
import { ChoiceChips, Facts, Figure, Figures, SearchBox, type Tone } from '../../../foundation/kit/index.ts'
import type { TextValue } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  findChoice,
  formatReportMoney,
  formatReportNumber,
  LabelledNumber,
  Num,
  useAuditSearchParams,
} from '../frame/index.ts'

const looks: Record<AuditPayStatus, { tone: Tone; text: string }> = {
  paid: { tone: 'ok', text: 'text-emerald-deep' },
  partial: { tone: 'receivable', text: 'text-receivable' },
  unpaid: { tone: 'payable', text: 'text-payable' },
  returned: { tone: 'plain', text: 'text-muted' },
}
const statuses = Object.keys(looks) as AuditPayStatus[]

/**
 * Returns the filters for the bills, which are stored in the URL. `part` is appended to the query of a request, after the period.
 */
export function useTradeFilters() {
  const [address, set] = useAuditSearchParams()
  const status = findChoice(statuses, address.get('status'))
  const [user, q] = [address.get('user') ?? '', address.get('q') ?? '']
  const part = Object.entries({ status, user_id: user, q })
    .map(([name, value]) => (value ? `&${name}=${encodeURIComponent(value)}` : ''))
    .join('')
  return { status, user, q, part, set }
}

export const StatusLabel = ({ status }: { status: AuditPayStatus }) => (
  <span className={`font-semibold ${looks[status].text}`}>
    {useUiLanguage().pick(`audit.trade.st.${status}`)}
  </span>
)

export function StatusCards({ rows }: { rows: AuditSales['by_status'] }) {
  const { status: chosen, set } = useTradeFilters()
  return (
    <div data-testid="trade-status">
      <Figures>
        {rows.map(({ status, count, amount, due }) => (
          <Figure
            key={status}
            label={`audit.trade.st.${status}`}
            help={`audit.trade.st.${status}`}
            {...(status !== 'returned' && { tone: looks[status].tone })}
            value={formatReportNumber(count)}
            note={
              <Facts>
                <Num>{formatReportMoney(amount)}</Num>
                {due !== 0 && <LabelledNumber k="audit.doc.due" v={due} />}
              </Facts>
            }
            pressed={status === chosen}
            onClick={() => set({ status: status === chosen ? null : status })}
          />
        ))}
      </Figures>
    </div>
  )
}

interface Props {
  placeholder: TextValue
  users: { user_id: string | null; user_name: string | null }[]
}

export function SearchAndUsers({ placeholder, users }: Props) {
  const { user, q, set } = useTradeFilters()
  // The typed text, until the URL contains it, too.
  const [typing, setTyping] = useState<string>()
  useEffect(() => setTyping((typed) => (typed === q ? undefined : typed)), [q])
  const search = (text: string) => {
    setTyping(text === q ? undefined : text)
    set({ q: text })
  }
  return (
    <div className="space-y-2">
      <SearchBox value={typing ?? q} onChange={search} placeholder={placeholder} help="common.search" />
      {(users.length > 1 || user) && (
        <div data-testid="trade-users">
          <ChoiceChips
            help="audit.trade.userFilter"
            options={[
              { value: '', text: 'common.all' },
              ...users.flatMap(({ user_id, user_name }) =>
                user_id ? { value: user_id, text: { en: user_name ?? '—' } } : [],
              ),
            ]}
            value={user}
            onChange={(user) => set({ user })}
          />
        </div>
      )}
    </div>
  )
}
