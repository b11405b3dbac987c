import { useNavigate } from 'react-router'
import type { Sale } from '../../../contract/trade/sales.ts'
import { Button, Notice } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'

interface Props {
  bill: Pick<Sale, 'replaced_by' | 'void_reason'>
  page?: 'sales' | 'purchases'
  /** Called when the user opens the bill that has replaced this one. Default: its page opens. */
  onOpen?: (id: string) => void
}

/** Shown above a deleted bill: the reason, and a link to the bill that has replaced it. */
export function VoidedNotice({
  bill: { replaced_by: replacement, void_reason },
  page = 'sales',
  onOpen,
}: Props) {
  const navigate = useNavigate()
  return (
    <Notice
      tone="payable"
      title={replacement ? withValues('sale.replacedBy', { no: replacement.no }) : 'sale.status.void'}
    >
      <bdi className="block">{void_reason}</bdi>
      {replacement && (
        <Button
          type="button"
          size="sm"
          variant="secondary"
          className="mt-2"
          text="delchk.open"
          onClick={() => (onOpen ? onOpen(replacement.id) : navigate(`/${page}/${replacement.id}`))}
        />
      )}
    </Notice>
  )
}
