import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type { Sale } from '../../../contract/trade/sales.ts'
import { Button, Notice } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'

interface Props {
  replacement: Sale['replaced_by']
  page?: 'sales' | 'purchases'
  /** Called when the user opens the bill that has replaced this one. Default: its page opens. */
  onOpen?: (id: string) => void
  children?: ReactNode
}

/** Says that a bill was deleted, or which bill has replaced it. */
export function VoidedNotice({ replacement, page = 'sales', onOpen, children }: Props) {
  const navigate = useNavigate()
  return (
    <Notice
      tone="payable"
      title={replacement ? withValues('sale.replacedBy', { no: replacement.no }) : 'sale.status.void'}
    >
      {children}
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
