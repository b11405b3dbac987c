/*
 * Lists the open requests in two sections, one for new shops and one for forgotten passwords. Each
 * section loads its own list, and both draw their entries with the same row. The row shows the
 * contact details and marks a request as done. The section adds the buttons that handle the
 * request, and these hand the whole request to the parent through a callback, which decides what
 * to open.
 */
import { Check, KeyRound, MessageCircle, Plus } from 'lucide-react'
import type { ReactNode } from 'react'
import type { PasswordRequest, ShopRequest } from '../../contract/control.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import { formatDate, whatsappLink } from '../foundation/format/index.ts'
import {
  CardList,
  ChipButton,
  DotSeparated,
  ErrorNote,
  IconButton,
  LoadState,
  Section,
} from '../foundation/kit/index.ts'
import { ShopName } from './ShopName.tsx'

/** Lists people who have asked for a shop on the website. */
export function ShopRequests({ onOpenShop }: { onOpenShop: (request: ShopRequest) => void }) {
  // The server filters the list through `open_only=true`; the code below shows every row that it
  // gets.
  const { data, error, refetch } = useShopQuery('/api/v1/admin/shop-requests?open_only=true')
  // Hides the section while the list loads and when it is empty, so no heading stands above
  // nothing. A failed load passes this check, and the missing or empty list below then means that
  // there is an error to show with a retry.
  if (!data?.length && !error) return null
  return (
    <Section title="admin.shopRequests" help="admin.shopRequests">
      {!data?.length ? (
        <LoadState error={error} retry={refetch} />
      ) : (
        <CardList>
          {data.map((request) => (
            <RequestRow
              key={request.id}
              kind="shop"
              request={request}
              title={<ShopName name={request.shop_name} city={request.city} />}
              requesterName={request.name}
              note={request.note}
            >
              <ChipButton
                icon={<Plus size={18} />}
                text="admin.newShop"
                onClick={() => onOpenShop(request)}
              />
              <a
                href={whatsappLink(request.phone)}
                target="_blank"
                rel="noreferrer"
                aria-label="WhatsApp"
                className="grid size-10 place-items-center rounded-control text-emerald-deep hover:shade"
              >
                <MessageCircle size={20} />
              </a>
            </RequestRow>
          ))}
        </CardList>
      )}
    </Section>
  )
}

/** Lists users who have forgotten their password. */
export function PasswordRequests({ onSetPassword }: { onSetPassword: (request: PasswordRequest) => void }) {
  // Runs apart from the query for shop requests, so a failure of one list leaves the other usable.
  const { data, error, refetch } = useShopQuery('/api/v1/admin/password-requests?open_only=true')
  // The same rule as for shop requests: an empty list without an error shows nothing, and an empty
  // list with an error shows the retry.
  if (!data?.length && !error) return null
  return (
    <Section title="admin.pwRequests" help="admin.pwRequests">
      {!data?.length ? (
        <LoadState error={error} retry={refetch} />
      ) : (
        <CardList>
          {data.map((request) => (
            <RequestRow
              key={request.id}
              kind="password"
              request={request}
              title={
                <DotSeparated>
                  {request.name}
                  {request.shop_name}
                </DotSeparated>
              }
            >
              <ChipButton
                icon={<KeyRound size={18} />}
                text="admin.setPassword"
                onClick={() => onSetPassword(request)}
              />
            </RequestRow>
          ))}
        </CardList>
      )}
    </Section>
  )
}

/**
 * The row reads only `id`, `phone` and `created_at` from the request, which both kinds have. The
 * caller passes whatever differs between them as separate properties.
 */
interface RowProps {
  /**
   * Becomes part of the address: 'shop' leads to `/api/v1/admin/shop-requests/` with the id and
   * `/done`. It must match the type of `request`, because TypeScript accepts any combination of
   * the two.
   */
  kind: 'shop' | 'password'
  request: ShopRequest | PasswordRequest
  title: ReactNode
  /**
   * The password list leaves this out, because its title already contains the name.
   */
  requesterName?: string
  /**
   * `null`, `undefined` and an empty text all leave out the paragraph.
   */
  note?: string | null
  /** The buttons for this request, in addition to the one that marks it as done. */
  children: ReactNode
}

/**
 * Puts the caller's buttons at the start of the line and the done button at its end, so the latter
 * has the same place in both lists.
 */
function RequestRow({ kind, request, title, requesterName, note, children }: RowProps) {
  // Each row has its own mutation, so an error appears below the request that it belongs to. The
  // row doesn't hide itself after a success; it goes when the list no longer contains the request.
  const markDone = useShopMutation('POST', () => `/api/v1/admin/${kind}-requests/${request.id}/done`)
  return (
    <div className="space-y-1.5 px-4 py-3">
      <p className="font-semibold">{title}</p>
      <p className="text-sm text-muted">
        <DotSeparated>
          {requesterName}
          <span className="number">{request.phone}</span>
          <span className="number">{formatDate(request.created_at)}</span>
        </DotSeparated>
      </p>
      {note && (
        <p className="text-sm break-words">
          <bdi>{note}</bdi>
        </p>
      )}
      <div className="flex items-center gap-1.5">
        {children}
        <span className="ms-auto">
          <IconButton icon={<Check size={20} />} label="admin.markDone" onClick={() => markDone.mutate()} />
        </span>
      </div>
      <ErrorNote error={markDone.error} />
    </div>
  )
}
