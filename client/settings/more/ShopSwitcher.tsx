import { Check, Store } from 'lucide-react'
import { useNavigate } from 'react-router'
import { useSession } from '../../foundation/connection/session.ts'
import { CardList, Section } from '../../foundation/kit/index.ts'

/**
 * Switches to another shop, for users who work in several. Answers are cached separately for each shop, so all lists change
 * automatically.
 */
export function ShopSwitcher() {
  const navigate = useNavigate()
  const { me, activeShopId, setActiveShop } = useSession()
  if (!me || me.shops.length < 2) return null
  const switchShop = (id: string) => {
    setActiveShop(id)
    navigate('/')
  }
  return (
    <Section title="more.shops" help="more.shops">
      <CardList>
        {me.shops.map(({ id, name, city }) => {
          const isActive = id === activeShopId
          return (
            <button
              key={id}
              type="button"
              aria-pressed={isActive}
              onClick={() => switchShop(id)}
              className="flex min-h-16 w-full items-center gap-3 px-4 py-2.5 text-start transition-colors hover:bg-ground active:bg-ground"
            >
              <span
                className={`grid size-10 shrink-0 place-items-center rounded-full ${isActive ? 'bg-ink text-white' : 'bg-ground text-muted'}`}
              >
                <Store size={20} />
              </span>
              <span className="flex w-0 flex-1 flex-col items-start">
                <bdi className="max-w-full font-bold break-words">{name}</bdi>
                {city && <bdi className="max-w-full one-line text-xs text-muted">{city}</bdi>}
              </span>
              {isActive && <Check size={22} className="shrink-0 text-emerald-deep" />}
            </button>
          )
        })}
      </CardList>
    </Section>
  )
}
