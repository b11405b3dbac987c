/*
 * Lays out the staff screen as three tab buttons above the content of the chosen tab. The choice
 * lives in the URL and not in component state, so a link can open a given tab. A button rewrites
 * the URL, and the next render picks the tab from it.
 */
import { Activity, CalendarCheck, Users } from 'lucide-react'
import { useSearchParams } from 'react-router'
import { HelpButton, PageHeader, Text } from '../../foundation/kit/index.ts'
import { AttendanceTab } from './AttendanceTab.tsx'
import { StaffActivityTab } from './StaffActivityTab.tsx'
import { StaffUsersTab } from './StaffUsersTab.tsx'

/**
 * Each `name` is the URL value and also part of the text and help keys, so renaming one affects
 * all three. The first entry is the default.
 */
const tabs = [
  { name: 'staff', Icon: Users, Tab: StaffUsersTab },
  { name: 'hazri', Icon: CalendarCheck, Tab: AttendanceTab },
  { name: 'activity', Icon: Activity, Tab: StaffActivityTab },
] as const

/** Shows who works in the shop, their attendance, and what each of them did. */
export function StaffPage() {
  const [params, setParams] = useSearchParams()
  // A missing or unknown `tab` falls back to the staff list.
  const shownTab = tabs.find(({ name }) => name === params.get('tab')) ?? tabs[0]
  // Choosing a tab replaces all parameters, so `who`, `from` and `to` of an activity link are
  // dropped. `replace` keeps tab changes out of the browser history. Only the shown tab is
  // mounted, so leaving one discards its local state.
  return (
    <>
      <PageHeader title="staff.title" help="more.tile.staff" />
      <div className="space-y-4">
        <div className="grid grid-cols-3 gap-1">
          {tabs.map(({ name, Icon }) => (
            <div key={name} className="flex min-w-0 items-center">
              <button
                type="button"
                aria-pressed={name === shownTab.name}
                onClick={() => setParams(name === 'staff' ? {} : { tab: name }, { replace: true })}
                className="choice flex min-h-14 min-w-0 flex-1 flex-col items-center justify-center gap-x-2 rounded-control pt-1.5 wide:min-h-12 wide:flex-row wide:pt-0"
              >
                <Icon size={18} />
                <Text text={`hazri.tab.${name}`} tone="inherit" bold />
              </button>
              <HelpButton term={`staff.tab.${name}`} size="sm" />
            </div>
          ))}
        </div>
        <shownTab.Tab />
      </div>
    </>
  )
}
