import type { SaleStatus } from '../../../contract/trade/values.ts'
import { Badge, type BadgeTone } from '../../foundation/kit/index.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'

const saleStatusTones: Record<SaleStatus, BadgeTone> = {
  open: 'bad',
  partially_paid: 'warn',
  paid: 'ok',
  returned: 'muted',
  void: 'muted',
}

export const SaleStatusBadge = ({ status }: { status: SaleStatus }) => (
  <Badge text={buildTextKey('sale.status.', status)} tone={saleStatusTones[status]} />
)
