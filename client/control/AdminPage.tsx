/*
 * Decides which panel is open, while the lists and request cards just report taps to it. A shop
 * can be opened by a tap in the list, which brings its record along, or by a password request or
 * the URL, which bring just an id. In the last two cases the record is looked up in the complete
 * list, and the panel waits until that list has been loaded anew. `ShopList` keeps its own search
 * text and its own choice between current shops and the bin.
 */
import { ChartNoAxesColumn, Plus, Store } from 'lucide-react'
import { useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { CustomerShop, PasswordRequest, ShopRequest } from '../../contract/control.ts'
import { queryString, useShopQuery } from '../foundation/connection/queries.ts'
import {
  CardList,
  Column,
  Columns,
  DotSeparated,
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

/**
 * The page calls this with an empty text to get the complete list, and `ShopList` calls it with
 * the typed text. `options` is spread last, so a caller's setting wins over `search`.
 */
const useShops = (q: string, options = {}) =>
  useShopQuery(`/api/v1/admin/shops${queryString({ q })}`, { search: true, ...options })

/** Lists the shops of all customers, and the requests that wait for the provider. */
export function AdminPage() {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // `null` means closed, an empty object opens a blank form, and an object with a `request` opens
  // the form for that request.
  const [newShop, setNewShop] = useState<{ request?: ShopRequest } | null>(null)
  // The parameter `shop` holds the id of a shop to open. `has` is checked first, so the `get`
  // after it finds a value.
  const [params] = useSearchParams()
  // Read the URL only when the page opens. Otherwise a closed panel would open again.
  const [openedShop, openShop] = useState<ShopToOpen | null>(
    params.has('shop') ? { id: params.get('shop')! } : null,
  )
  // Look for the shop in a fresh list only: it may be newer than the cached one.
  const { data: allShops, isFetchedAfterMount } = useShops('', { staleTime: 0 })
  // The panel below is mounted late for a shop without a record, because `OpenedShop` looks the
  // record up once, when it mounts. With an old list it could miss a new shop and stay empty. The
  // `key` makes another id start with fresh state, so the record of the shop before it isn't kept.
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
          <PasswordRequests onSetPassword={(requester) => openShop({ id: requester.shop_id, requester })} />
        </Column>
        <Column>
          <ShopList onOpen={(shop) => openShop({ id: shop.id, shop })} />
        </Column>
      </Columns>
      {newShop && <NewShopSheet request={newShop.request} onClose={() => setNewShop(null)} />}
      {openedShop && (openedShop.shop || isFetchedAfterMount) && (
        <OpenedShop key={openedShop.id} {...openedShop} allShops={allShops} onClose={() => openShop(null)} />
      )}
    </div>
  )
}

/**
 * `shop` is set after a tap in the list and `requester` after a tap on a password request. An id
 * from the URL comes with neither.
 */
interface ShopToOpen {
  id: string
  shop?: CustomerShop
  requester?: PasswordRequest
}

/**
 * The panel of one shop. If no shop was tapped, it keeps the record with which it opens: after the provider has moved the shop to
 * the bin, the list no longer contains it.
 */
function OpenedShop({
  id,
  shop: tappedShop,
  allShops,
  ...sheetProps
}: ShopToOpen & { allShops: CustomerShop[] | undefined; onClose: () => void }) {
  // The function runs at the first render, so later versions of `allShops` have no effect on the
  // open panel.
  const [listedShop] = useState(() => allShops?.find((shop) => shop.id === id))
  const shop = tappedShop ?? listedShop
  // Shows nothing if the id isn't in the list, as can happen with an id from the URL.
  return shop && <ShopSheet shop={shop} {...sheetProps} />
}

/**
 * Both queries run whichever tab is chosen, because each tab shows a count. The choice just
 * decides which result fills the rows.
 */
function ShopList({ onOpen }: { onOpen: (shop: CustomerShop) => void }) {
  const { pick } = useUiLanguage()
  const [q, setQ] = useState('')
  const [showsBin, setShowsBin] = useState(false)
  // Both queries use the same search text, so the counts are those of the matching shops. Until an
  // answer has arrived, its count is 0.
  const liveShops = useShops(q)
  const binnedShops = useShopQuery(`/api/v1/admin/shops${queryString({ deleted: true, q })}`, {
    search: true,
  })
  // Rows, error and retry come from the same query, so a retry loads the list that the user is
  // looking at.
  const { data, error, refetch } = showsBin ? binnedShops : liveShops
  // The note that there are no shops yet appears just for current shops without a search text.
  // With a search text or in the bin, the list says that nothing was found.
  return (
    <div className="space-y-3">
      <SearchBox value={q} onChange={setQ} placeholder="common.search" />
      <Tabs
        options={[
          { value: false, text: 'common.all', count: liveShops.data?.length ?? 0 },
          { value: true, text: 'admin.bin.filter', count: binnedShops.data?.length ?? 0 },
        ]}
        value={showsBin}
        onChange={setShowsBin}
      />
      <Section title="admin.shops" help="admin.shops">
        <VirtualRows
          rows={data}
          error={error}
          retry={refetch}
          empty={q || showsBin ? 'common.nothingFound' : 'admin.none'}
          keyOf={({ id }) => id}
        >
          {(shop) => (
            <ListRow
              icon={<Store />}
              title={<ShopName {...shop} />}
              sub={
                <DotSeparated>
                  {shop.owner_name}
                  <span className="number">{shop.owner_phone}</span>
                  {shop.branches > 1 && `${shop.branches} ${pick('admin.branches')}`}
                </DotSeparated>
              }
              onClick={() => onOpen(shop)}
            />
          )}
        </VirtualRows>
      </Section>
    </div>
  )
}
