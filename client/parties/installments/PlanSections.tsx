import { Check, MessageCircle, Phone } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { InstallmentPlan } from '../../../contract/trade/installments.ts'
import { formatDate, formatWhole, whatsappLink } from '../../foundation/format/index.ts'
import { Badge, Button, CardList, DotSeparated, ListRow, Section, tints } from '../../foundation/kit/index.ts'
import { buildTextKey, fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

const dueTones = { paid: 'ok', partial: 'warn', today: 'warn', late: 'bad', due: 'muted' } as const

export function Schedule({ installments }: { installments: InstallmentPlan['schedule'] }) {
  const { pick } = useUiLanguage()
  return (
    <Section title="inst.schedule" help="inst.schedule">
      <CardList>
        {installments.map(({ seq, due_date, amount, paid, status }) => (
          <ListRow
            key={seq}
            icon={status === 'paid' ? <Check size={20} /> : <b className="number">{seq}</b>}
            iconTone={tints[status === 'paid' ? 'ok' : status === 'late' ? 'payable' : 'plain']}
            title={<span className="number">{formatDate(due_date)}</span>}
            sub={status === 'partial' && fillIn(pick('inst.partial'), { n: formatWhole(paid) })}
            right={
              <>
                <span className="number font-semibold">{formatWhole(amount)}</span>
                <span className="min-w-14 text-end">
                  <Badge text={buildTextKey('inst.st.', status)} tone={dueTones[status]} />
                </span>
              </>
            }
          />
        ))}
      </CardList>
    </Section>
  )
}

export function PlanPeople({ plan }: { plan: InstallmentPlan }) {
  const { pick, cls } = useUiLanguage()
  const navigate = useNavigate()
  const { party_phone: phone, guarantor_name, guarantor_phone, guarantor_cnic, notes } = plan
  const linkClass = 'grid size-11 place-items-center rounded-control text-emerald-deep hover:shade'
  const callLink = (number: string) => (
    <a href={`tel:${number}`} aria-label={`${pick('counter.call')} ${number}`} className={linkClass}>
      <Phone size={20} />
    </a>
  )
  return (
    <Section title="inst.people" help="inst.guarantor">
      <CardList>
        <ListRow
          wrap
          title={plan.party_name}
          sub={phone && <span className="number">{phone}</span>}
          right={
            phone && (
              <>
                {callLink(phone)}
                <a
                  href={whatsappLink(phone)}
                  target="_blank"
                  rel="noreferrer"
                  aria-label="WhatsApp"
                  className={linkClass}
                >
                  <MessageCircle size={20} />
                </a>
              </>
            )
          }
        />
        {(guarantor_name || guarantor_phone || guarantor_cnic) && (
          <ListRow
            wrap
            title={
              <DotSeparated>
                {guarantor_name}
                {pick('inst.guarantor')}
              </DotSeparated>
            }
            sub={
              <span className="number">{[guarantor_phone, guarantor_cnic].filter(Boolean).join(' · ')}</span>
            }
            right={guarantor_phone && callLink(guarantor_phone)}
          />
        )}
        {notes && (
          <p className={`px-4 py-3 text-muted ${cls('md')}`}>
            <bdi>{notes}</bdi>
          </p>
        )}
      </CardList>
      <Button
        type="button"
        full
        variant="secondary"
        size="md"
        text="inst.viewBill"
        onClick={() => navigate(`/sales/${plan.invoice_id}`)}
      />
    </Section>
  )
}
