/*
 * Groups a party's models into brands and each brand into models, and draws both levels with one
 * shared collapsible frame. The top component holds which brand and which model are open; the
 * frame only reports clicks. A payment request starts in a button that knows just its role, and on
 * the way up it gains a brand_id or a model_id, depending on the level. Counts and unpaid sums are
 * worked out from the same models at each level, and figures on buying are held back from users
 * who are neither owner nor manager.
 */
import { ChevronDown } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { sumOf } from '../../../contract/money.ts'
import type { PartyModel } from '../../../contract/reports/parties.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { formatWhole } from '../../foundation/format/index.ts'
import { ChipButton, DotSeparated } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { PhoneRows, type PhonesProps } from './PartyPhoneRow.tsx'
import { groupByBrand, groupByModel, type PhoneRole, phoneRoleTexts, phoneTotals } from './phones.ts'

/** Lists phones by brand and model. One brand and one model can be open at a time. */
export function PhonesByBrand({ partyId, models, onPay }: PhonesProps & { models: PartyModel[] }) {
  // One id instead of a flag per group: opening a brand closes the one open before. undefined
  // means that no brand has been opened by hand.
  const [openBrandId, setOpenBrandId] = useState<string>()
  // Kept apart from the open brand, so a model left open is still open when its brand is closed
  // and opened again.
  const [openModelId, setOpenModelId] = useState<string>()
  const brands = groupByBrand(models)
  const isOneBrand = brands.length === 1
  // Counts groups, not rows: a model both bought and sold has two rows with one model_id, yet is
  // one group. With a single brand, the whole list is that brand's list, so it needs no filtering
  // first.
  const isOneModel = isOneBrand && groupByModel(models).length === 1
  return brands.map((brandGroup) => (
    <CollapsibleGroup
      key={brandGroup.key}
      badge={brandGroup.name.slice(0, 2).toUpperCase()}
      title={brandGroup.name}
      models={brandGroup.models}
      onPay={(role) => onPay({ role, brand_id: brandGroup.key })}
      isOpen={isOneBrand || brandGroup.key === openBrandId}
      onToggle={() => setOpenBrandId(brandGroup.key === openBrandId ? undefined : brandGroup.key)}
    >
      {groupByModel(brandGroup.models).map((modelGroup) => (
        <CollapsibleGroup
          key={modelGroup.key}
          title={`${modelGroup.name} × ${formatWhole(sumOf(modelGroup.models, ({ count }) => count))}`}
          models={modelGroup.models}
          onPay={(role) => onPay({ role, model_id: modelGroup.key })}
          isOpen={isOneModel || modelGroup.key === openModelId}
          onToggle={() => setOpenModelId(modelGroup.key === openModelId ? undefined : modelGroup.key)}
        >
          <PhoneRows partyId={partyId} modelId={modelGroup.key} onPay={onPay} />
        </CollapsibleGroup>
      ))}
    </CollapsibleGroup>
  ))
}

interface GroupProps {
  models: PartyModel[]
  /**
   * Gets only the role; the caller adds whether the payment is for a brand or for a model.
   */
  onPay: (role: PhoneRole) => void
  /** The first two letters of a brand. Absent: the group is a model. */
  badge?: string
  title: string
  isOpen: boolean
  onToggle: () => void
  children: ReactNode
}

/**
 * The badge decides the look: with it the group is a card of its own, without it a row inside one.
 * The children are rendered only while the group is open, so the phone rows of closed models are
 * not mounted.
 */
function CollapsibleGroup({ badge, title, models, onPay, isOpen, onToggle, children }: GroupProps) {
  const canSeeCosts = useIsOwnerOrManager()
  return (
    <div className={badge ? 'card overflow-hidden' : 'border-t border-line'}>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="flex min-h-14 w-full items-center gap-3 px-3 py-2 text-start -outline-offset-2 hover:bg-ground"
      >
        {badge && (
          <span
            aria-hidden
            className="grid size-10 shrink-0 place-items-center rounded-control bg-ground font-extrabold"
          >
            {badge}
          </span>
        )}
        <span className="min-w-0 flex-1">
          <bdi className="font-semibold">{title}</bdi>
          <CountsLine models={models} />
        </span>
        <ChevronDown
          size={18}
          className={`shrink-0 text-muted transition-transform ${isOpen ? 'rotate-180' : ''}`}
        />
      </button>
      {isOpen && (
        <>
          <div className="flex flex-wrap gap-2 px-3 pb-3 empty:hidden">
            {canSeeCosts && <PayButton phoneRole="bought_from" models={models} onPay={onPay} />}
            <PayButton phoneRole="sold_to" models={models} onPay={onPay} />
          </div>
          <div className={badge ? '' : 'bg-ground p-2'}>{children}</div>
        </>
      )}
    </div>
  )
}

function CountsLine({ models }: Pick<GroupProps, 'models'>) {
  const { pick, cls } = useUiLanguage()
  const { bought_from: bought, sold_to: sold } = phoneTotals(models)
  // An `open` that is undefined counts as 0 in these totals, so 0 can mean "nothing owed" or
  // "amount not given".
  const [payable, receivable] = [bought.unpaid, sold.unpaid]
  const canSeeCosts = useIsOwnerOrManager()
  // Example: one phone bought with `open` undefined gives payable 0. The owner then reads
  // "settled"; a salesman sees just the count.
  const showsPayable = canSeeCosts && payable > 0
  // Salesmen and technicians must not see whether the shop has paid for a phone. For them, phones that it has bought are never
  // "settled".
  const isSettled = !receivable && (canSeeCosts ? !payable : !bought.count)
  return (
    <span className={`block text-muted ${cls('sm')}`}>
      <DotSeparated>
        {bought.count > 0 && `${formatWhole(bought.count)} ${pick('unit.boughtWord')}`}
        {sold.count > 0 && `${formatWhole(sold.count)} ${pick('unit.soldWord')}`}
        {showsPayable && (
          <span className="text-payable">{`${pick('unit.toGiveShort')} ${formatWhole(payable)}`}</span>
        )}
        {receivable > 0 && (
          <span className="text-receivable">{`${pick('unit.toGetShort')} ${formatWhole(receivable)}`}</span>
        )}
        {isSettled && <span className="text-emerald-deep">{pick('unit.settled')}</span>}
      </DotSeparated>
    </span>
  )
}

function PayButton({
  phoneRole,
  models,
  onPay,
}: Pick<GroupProps, 'models' | 'onPay'> & { phoneRole: PhoneRole }) {
  const { pick } = useUiLanguage()
  const { unpaid } = phoneTotals(models)[phoneRole]
  // With nothing unpaid there is no button. If both roles return null, the row around them is
  // empty and its `empty:hidden` class removes the gap.
  if (!unpaid) return null
  return (
    <ChipButton
      text={{ en: `${pick(phoneRoleTexts[phoneRole].action)} ${formatWhole(unpaid)}` }}
      tone={
        phoneRole === 'sold_to'
          ? 'border-transparent bg-emerald text-white'
          : 'border-payable bg-surface text-payable'
      }
      onClick={() => onPay(phoneRole)}
    />
  )
}
