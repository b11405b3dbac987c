import { ChartNoAxesColumn, Plus, Store } from 'lucide-react'
import { useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { CustomerShop, PasswordRequest, ShopRequest } from '../../contract/control.ts'
import { queryString, useShopQuery } from '../foundation/connection/queries.ts'
import {
  CardList,
  Column,
  Columns,
  Facts,
  ListRow,
  PageHeader,
  SearchBox,
  Section,
  SquareButton,
  Tabs,
  Text,
  VirtualRows,
  WithHelp,
} from '../foundation/kit/index.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { AppLinkCard } from './AppLinkCard.tsx'
import { NewShopSheet } from './NewShopSheet.tsx'
import { PasswordRequests, ShopRequests } from './Requests.tsx'
import { ShopName } from './ShopName.tsx'
import { ShopSheet } from './ShopSheet.tsx'

const useShops = (q: string) => useShopQuery(`/api/v1/admin/shops${queryString({ q })}`, { search: true })

/** Lists the shops of all customers, and the requests that wait for the provider. */
export function AdminPage() {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const [newShop, setNewShop] = useState<{ request?: ShopRequest } | null>(null)
  const { opened, open, close } = useOpenedShop()
  return (
    <div className="space-y-4">
      <PageHeader
        title="admin.title"
        help="admin.page"
        right={
          <SquareButton
            icon={<Plus />}
            text="admin.newShop"
            tone="bg-emerald text-white"
            onClick={() => setNewShop({})}
          />
        }
      />
      <Text text="admin.only" size="sm" tone="muted" />
      <Columns>
        <Column>
          <WithHelp help="admin.business">
            <div data-testid="open-business" className="min-w-0 flex-1">
              <CardList>
                <ListRow
                  icon={<ChartNoAxesColumn />}
                  title={pick('prov.open')}
                  onClick={() => navigate('/control/business')}
                />
              </CardList>
            </div>
          </WithHelp>
          <AppLinkCard />
          <ShopRequests onOpenShop={(request) => setNewShop({ request })} />
          <PasswordRequests onSetPassword={(requester) => open({ id: requester.shop_id, requester })} />
        </Column>
        <Column>
          <ShopList onOpen={(shop) => open({ id: shop.id, shop })} />
        </Column>
      </Columns>
      {newShop && <NewShopSheet request={newShop.request} onClose={() => setNewShop(null)} />}
      {opened && <ShopSheet key={opened.shop.id} {...opened} onClose={close} />}
    </div>
  )
}

interface Wanted {
  id: string
  shop?: CustomerShop
  requester?: PasswordRequest
}

/** Returns the shop whose panel is open, and functions that open and close the panel. */
function useOpenedShop() {
  const [address] = useSearchParams()
  // Read the URL only when the page opens. Otherwise a closed panel would open again.
  const [wanted, open] = useState<Wanted | null>(address.has('shop') ? { id: address.get('shop')! } : null)
  const { data: all } = useShops('')
  const shop = wanted?.shop ?? all?.find(({ id }) => id === wanted?.id)
  // Store the shop here: if the provider moves it to the bin, it disappears from the list while its panel is still open.
  if (wanted && shop && !wanted.shop) open({ ...wanted, shop })
  return { opened: shop && { shop, requester: wanted?.requester }, open, close: () => open(null) }
}

function ShopList({ onOpen }: { onOpen: (shop: CustomerShop) => void }) {
  const { pick } = useUiLanguage()
  const [q, setQ] = useState('')
  const [inBin, setInBin] = useState(false)
  const live = useShops(q)
  const binned = useShopQuery(`/api/v1/admin/shops${queryString({ deleted: true, q })}`, { search: true })
  const { data, error, refetch } = inBin ? binned : live
  return (
    <div className="space-y-3">
      <SearchBox value={q} onChange={setQ} placeholder="common.search" />
      <Tabs
        options={[
          { value: false, text: 'common.all', count: live.data?.length ?? 0 },
          { value: true, text: 'admin.bin.filter', count: binned.data?.length ?? 0 },
        ]}
        value={inBin}
        onChange={setInBin}
      />
      <Section title="admin.shops" help="admin.shops">
        <VirtualRows
          rows={data}
          error={error}
          retry={refetch}
          empty={q || inBin ? 'common.nothingFound' : 'admin.none'}
          keyOf={({ id }) => id}
        >
          {(shop) => (
            <ListRow
              icon={<Store />}
              title={<ShopName {...shop} />}
              sub={
                <Facts>
                  {shop.owner_name}
                  <span className="number">{shop.owner_phone}</span>
                  {shop.branches > 1 && `${shop.branches} ${pick('admin.branches')}`}
                </Facts>
              }
              onClick={() => onOpen(shop)}
            />
          )}
        </VirtualRows>
      </Section>
    </div>
  )
}
