import { shopKey, useShopQuery } from '../../foundation/connection/queries.ts'
import { useSession, useTradeLines } from '../../foundation/connection/session.ts'
import {
  Alert,
  BottomBar,
  Column,
  Columns,
  LoadState,
  PageHeader,
  SaveButton,
  Text,
} from '../../foundation/kit/index.ts'
import { BarcodeSettingsCard } from '../barcodes/BarcodeSettingsCard.tsx'
import { CodeWordCard } from '../barcodes/CodeWordCard.tsx'
import { PriceCodeCard } from '../barcodes/PriceCodeCard.tsx'
import { PrintersCard } from '../printers/PrintersCard.tsx'
import { CurrencyCard, PrintOptionsCard, TaxRegistrationCard } from './BillCards.tsx'
import { BusinessProfileCard, OwnerCard } from './BusinessCards.tsx'
import type { ShopProps } from './cardForm.ts'
import { FbrSettingsCard } from './FbrSettingsCard.tsx'
import { DevicePrefsCard, ItemPrefsCard } from './GoodsCards.tsx'
import { MainCards, useMainSettingsForm } from './MainCards.tsx'
import { AuditPrefsCard, PriceRulesCard } from './RuleCards.tsx'

/** The settings of the shop, for its owner. The first five cards are saved together, and each of the others by itself. */
export function SettingsPage() {
  // The key also gives each shop its own form, so that nothing typed for one shop is saved in another.
  const shopId = useSession(shopKey)
  const { data, error, refetch } = useShopQuery('/api/v1/shops/current', { staleTime: 0 })
  return (
    <div className="space-y-4">
      <PageHeader title="settings.title" help="more.tile.settings" />
      {data ? <AllCards key={shopId} shop={data} /> : <LoadState error={error} retry={refetch} />}
    </div>
  )
}

function AllCards({ shop }: ShopProps) {
  const mainForm = useMainSettingsForm(shop)
  const { devices: sellsUnits } = useTradeLines()
  const { write, isChanged, isSaved, save: saveMainSettings } = mainForm
  return (
    <>
      <Columns>
        <Column>
          <MainCards form={mainForm} />
          <BusinessCards shop={shop} />
        </Column>
        <Column>
          <FbrSettingsCard />
          <PrintersCard />
          <BarcodeSettingsCard />
          <CodeWordCard shop={shop} />
          <PriceCodeCard shop={shop} />
          <PriceRulesCard shop={shop} />
          <AuditPrefsCard shop={shop} />
          <ItemPrefsCard shop={shop} />
          {sellsUnits && <DevicePrefsCard shop={shop} />}
        </Column>
      </Columns>
      {isSaved && <Alert kind="success" text="settings.saved" />}
      {(isChanged || write.isPending || write.isError) && (
        <BottomBar>
          <div data-testid="save-bar" className="mx-auto w-full max-w-md space-y-1.5">
            <SaveButton mutation={write} onClick={saveMainSettings} />
            <Text text="settings.unsaved" size="sm" tone="muted" align="center" />
          </div>
        </BottomBar>
      )}
    </>
  )
}

const BusinessCards = ({ shop }: ShopProps) => (
  <>
    <BusinessProfileCard shop={shop} />
    <OwnerCard shop={shop} />
    <TaxRegistrationCard shop={shop} />
    <CurrencyCard shop={shop} />
    <PrintOptionsCard shop={shop} />
  </>
)
