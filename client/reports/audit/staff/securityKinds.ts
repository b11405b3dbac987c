/*
 * Decides how each kind of security event is displayed: its help, its colour and the key of its
 * label. The table can be read with any string, so callers must expect `undefined` and supply
 * their own fallback. Its `satisfies` clause still makes the compiler demand an entry for every
 * `SecurityKind`, which the partial type alone would not do.
 */
import type { SecurityKind } from '../../../../contract/reports/audit-staff.ts'
import type { BadgeTone } from '../../../foundation/kit/index.ts'
import { buildTextKey } from '../../../foundation/text/translator.ts'
import type { HelpTerm } from '../../../help/terms.ts'

type KindDisplay = { help: HelpTerm; tone: BadgeTone }

/**
 * The help text and colour of each kind of event. A newer server may send a kind that is missing here: it gets a neutral colour
 * and no help.
 */
export const securityKinds: Partial<Record<string, KindDisplay>> = {
  asking_changed: { help: 'audit.security.k.askingChanged', tone: 'warn' },
  below_asking: { help: 'audit.security.k.belowAsking', tone: 'bad' },
  below_cost: { help: 'audit.security.k.belowCost', tone: 'bad' },
  discount: { help: 'audit.security.k.discount', tone: 'warn' },
  void: { help: 'audit.security.k.void', tone: 'bad' },
  reversal: { help: 'audit.security.k.reversal', tone: 'bad' },
  dated_back: { help: 'audit.security.k.datedBack', tone: 'warn' },
  stock_adjust: { help: 'audit.security.k.stockAdjust', tone: 'muted' },
  opening_balance: { help: 'audit.security.k.openingBalance', tone: 'muted' },
  bypass: { help: 'audit.security.k.bypass', tone: 'bad' },
  pin_wrong: { help: 'audit.security.k.pinWrong', tone: 'bad' },
  delete: { help: 'audit.security.k.delete', tone: 'muted' },
  security: { help: 'audit.security.k.admin', tone: 'ink' },
  transfer: { help: 'audit.security.k.transfer', tone: 'muted' },
  drawer: { help: 'audit.security.k.drawer', tone: 'bad' },
} satisfies Record<SecurityKind, KindDisplay>

/**
 * Accepts any string and doesn't consult the table, so a kind without an entry there gets a key
 * too.
 */
export const securityKindLabel = (kind: string) => buildTextKey('audit.sec.k.', kind)
