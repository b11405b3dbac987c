import { LogOut, Palette, ShieldCheck } from 'lucide-react'
import { useState } from 'react'
import { Link, useNavigate } from 'react-router'
import type { MeUser } from '../../../contract/users/users.ts'
import { version } from '../../../package.json'
import { useSession } from '../../foundation/connection/session.ts'
import {
  Button,
  DirChevron,
  DotSeparated,
  FieldLabel,
  Section,
  SegmentedChoice,
  Text,
} from '../../foundation/kit/index.ts'
import { usePageTitle } from '../../foundation/pageTitle.ts'
import { useSignOut } from '../../foundation/shell/signOut.tsx'
import { switchLanguage, useLanguage } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { ChangePasswordSheet } from '../sign-in/ChangePasswordSheet.tsx'
import { FingerprintCard } from '../sign-in/FingerprintCard.tsx'
import { SetPinSheet } from '../sign-in/SetPinSheet.tsx'
import { MenuTile } from './MenuTile.tsx'
import { visibleMenuGroups } from './moreMenu.ts'
import { ShopSwitcher } from './ShopSwitcher.tsx'

/** Shows the complete menu. On a phone, it contains everything for which the bottom bar has no room. */
export function MorePage() {
  const { pick, ur } = useUiLanguage()
  const navigate = useNavigate()
  const me = useSession((session) => session.me)
  usePageTitle('nav.more')
  const groups = visibleMenuGroups(me)
  const [sheet, setSheet] = useState<'pin' | 'password'>()
  const close = () => setSheet(undefined)

  return (
    <div className="space-y-6">
      <h1 className="sr-only">{pick('nav.more')}</h1>
      {me?.user.is_superuser && <ProviderCard />}
      <ShopSwitcher />
      {groups.map(({ title, help, tiles }) => (
        <Section key={title} title={title} help={help}>
          {/* The Urdu font needs more width, so a phone shows only one tile in a row. */}
          <div className={`grid gap-2 ${ur ? 'min-[30rem]:grid-cols-2' : 'two-across'}`}>
            {tiles.map((tile) => (
              <MenuTile
                key={tile.label}
                {...tile}
                onClick={() => ('to' in tile ? navigate(tile.to) : setSheet(tile.action))}
              />
            ))}
          </div>
        </Section>
      ))}
      <Section title="more.app" help="more.app">
        <div className="space-y-2">
          <LanguageCard />
          <MenuTile
            label="look.title"
            hint="look.short"
            icon={Palette}
            help="look.page"
            testid="more-appearance"
            onClick={() => navigate('/more/appearance')}
          />
        </div>
      </Section>
      {me && <UserCard user={me.user} />}
      <p dir="ltr" className="text-center text-xs text-muted">
        v{version}
      </p>
      <FingerprintCard />
      <SetPinSheet open={sheet === 'pin'} onClose={close} />
      <ChangePasswordSheet open={sheet === 'password'} onClose={close} />
    </div>
  )
}

const ProviderCard = () => (
  <Link
    to="/control"
    className="flex min-h-20 items-center gap-4 rounded-card bg-night px-5 py-3 text-white hover:shade"
  >
    <ShieldCheck size={30} className="shrink-0" />
    <span className="min-w-0 flex-1">
      <Text text="admin.title" size="xl" tone="inherit" bold />
      <Text text="admin.newShop" tone="inherit" />
    </span>
    <DirChevron />
  </Link>
)

const LanguageCard = () => (
  <div className="card p-4">
    <FieldLabel label="more.language" help="more.language" />
    <SegmentedChoice
      options={(['ur', 'roman', 'en'] as const).map((value) => ({
        value,
        text: `docLang.${value}` as const,
      }))}
      value={useLanguage()}
      onChange={switchLanguage}
    />
  </div>
)

function UserCard({ user }: { user: MeUser }) {
  const { pick, cls } = useUiLanguage()
  const { signOut, confirmation } = useSignOut()
  return (
    <div className="card space-y-3 p-4">
      <p dir="ltr" className={`text-center font-semibold ${cls('md')}`}>
        <DotSeparated>
          {user.name}
          <span className="number">{user.phone}</span>
          {pick(`staff.roles.${user.role}`)}
        </DotSeparated>
      </p>
      <Button
        type="button"
        variant="quietDanger"
        full
        icon={<LogOut size={20} />}
        text="auth.logout"
        onClick={signOut}
      />
      {confirmation}
    </div>
  )
}
