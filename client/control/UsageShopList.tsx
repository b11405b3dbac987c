/*
 * Lists shops with the time of their last use, and lets the provider narrow the list by text and
 * by deployment. Both filters go into the URL of the query, so a changed filter leads to a
 * different request. A tapped row is kept in state and opens a sheet, where the deployment can be
 * changed or the shop opened on the control page. A saved change comes back through `onChanged`,
 * which replaces the shop that the sheet shows.
 */
import { Store } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { Deployment, UsageShop } from '../../contract/control.ts'
import { queryString, useShopQuery } from '../foundation/connection/queries.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import { formatDate, formatDateTime } from '../foundation/format/index.ts'
import {
  BottomSheet,
  Button,
  ErrorNote,
  FieldLabel,
  Figure,
  KeyValueRow,
  ListRow,
  SearchBox,
  SegmentedChoice,
  Tabs,
  tints,
  VirtualRows,
} from '../foundation/kit/index.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { ShopName } from './ShopName.tsx'

/**
 * Used by the filter tabs, which put an entry with an empty value in front for "all", and by the
 * sheet, where only these two can be chosen.
 */
const deployments = [
  { value: 'cloud', text: 'prov.cloud' },
  { value: 'local', text: 'prov.local' },
] as const

export function UsageShopList() {
  const { pick } = useUiLanguage()
  const [q, setQ] = useState('')
  const [deployment, setDeployment] = useState<Deployment | ''>('')
  // The row as it was when tapped. Reloading or filtering the list doesn't change it, so the sheet
  // stays open even if the shop is no longer in the list.
  const [openedShop, setOpenedShop] = useState<UsageShop | null>(null)
  const query = queryString({ q, deployment })
  const { data, error, refetch } = useShopQuery(`/api/v1/admin/business/shops${query}`, { search: true })
  return (
    <div className="space-y-3">
      <SearchBox value={q} onChange={setQ} placeholder="common.search" help="provider.shopList" />
      <Tabs
        options={[{ value: '', text: 'prov.all' }, ...deployments]}
        value={deployment}
        onChange={setDeployment}
        help="provider.deployment"
      />
      <div data-testid="prov-shops">
        <VirtualRows
          rows={data}
          error={error}
          retry={refetch}
          empty="prov.none"
          keyOf={(shop) => shop.organisation_id}
        >
          {(shop) => (
            <ListRow
              wrap
              title={<ShopName {...shop} />}
              sub={
                <>
                  <DeploymentChip shop={shop} />
                  <span className="block">
                    {pick('prov.lastUsed')}{' '}
                    {shop.last_used_at ? (
                      <span className="number">{formatDateTime(shop.last_used_at)}</span>
                    ) : (
                      pick('prov.never')
                    )}
                  </span>
                </>
              }
              onClick={() => setOpenedShop(shop)}
            />
          )}
        </VirtualRows>
      </div>
      {openedShop && (
        <UsageShopSheet shop={openedShop} onChanged={setOpenedShop} onClose={() => setOpenedShop(null)} />
      )}
    </div>
  )
}

/**
 * The dot has a role and a label only while the shop is online. Otherwise it is mere decoration,
 * and a screen reader gets just the name of the deployment.
 */
function DeploymentChip({ shop }: { shop: UsageShop }) {
  const { pick, cls } = useUiLanguage()
  return (
    <span
      className={`my-1 inline-flex items-center gap-1.5 rounded-full px-2.5 py-0.5 font-semibold ${cls('sm')} ${tints[shop.deployment === 'local' ? 'khata' : 'plain']}`}
    >
      <span
        {...(shop.online && { role: 'img', 'aria-label': pick('prov.onlineNow') })}
        className={`size-2 rounded-full ${shop.online ? 'bg-emerald' : 'bg-muted/40'}`}
      />
      {pick(`prov.${shop.deployment}`)}
    </span>
  )
}

interface SheetProps {
  shop: UsageShop
  onChanged: (shop: UsageShop) => void
  onClose: () => void
}

function UsageShopSheet({ shop, onChanged, onClose }: SheetProps) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // The admin routes take `shop_id`, while the rows of the list are keyed by `organisation_id`.
  // Don't swap the two.
  const saveDeployment = useShopMutation('PATCH', () => `/api/v1/admin/shops/${shop.shop_id}/deployment`)
  // The choice is drawn from `shop.deployment`, so it moves only once the server has accepted the
  // change. The server's answer isn't used: the new value is merged into the shop at hand. After a
  // refusal the old choice stays selected, and the error appears below it.
  const changeDeployment = (deployment: Deployment) =>
    saveDeployment.mutate({ deployment }, { onSuccess: () => onChanged({ ...shop, deployment }) })
  return (
    <BottomSheet open onClose={onClose} title={{ en: shop.name }}>
      <div data-testid="prov-shop-sheet" className="space-y-4">
        <Figure
          label="prov.lastUsed"
          help="provider.lastUsed"
          value={shop.last_used_at ? formatDate(shop.last_used_at) : pick('prov.never')}
          note={<DeploymentChip shop={shop} />}
        />
        {shop.install_version && (
          <KeyValueRow
            k="prov.version"
            help="provider.version"
            v={<span className="number">{shop.install_version}</span>}
          />
        )}
        <div>
          <FieldLabel label="prov.deployment" help="provider.deployment" />
          <SegmentedChoice options={deployments} value={shop.deployment} onChange={changeDeployment} />
        </div>
        <ErrorNote error={saveDeployment.error} />
        <Button
          type="button"
          full
          variant="secondary"
          icon={<Store size={20} />}
          text="prov.openAdmin"
          onClick={() => navigate(`/control?shop=${shop.shop_id}`)}
        />
      </div>
    </BottomSheet>
  )
}
