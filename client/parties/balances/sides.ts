import type { BalanceGroup, BalanceItem } from '../../../contract/reports/parties.ts'
import type { TextValue } from '../../foundation/text/translator.ts'

export const bothSides = ['get', 'give'] as const

export const sideTexts = {
  get: {
    total: 'bal.toGet',
    shortLabel: 'bal.get',
    payButton: 'bal.receive',
    tone: 'khata',
    colour: 'text-receivable',
  },
  give: {
    total: 'bal.toGive',
    shortLabel: 'bal.give',
    payButton: 'bal.pay',
    tone: 'expense',
    colour: 'text-payable',
  },
} as const

export const groupTitle = ({ key, label }: BalanceGroup): TextValue =>
  key === 'unallocated' ? 'bal.unallocated' : { en: label }

export const sourceLabel = ({ source, other_kind }: BalanceItem): TextValue =>
  other_kind === 'lending' ? 'lending.title' : `bal.src.${source}`
