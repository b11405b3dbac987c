import { Link } from 'react-router'
import { useSession, useTradeLines } from '../connection/session.ts'
import { partOfDay } from '../format/dates.ts'
import { DirChevron } from '../kit/index.ts'
import { type Look, useAppearance } from '../look/appearance.ts'
import { type JobColours, jobColours, jobsFor, type ShopJob } from '../shell/jobs.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

/** The counter: what a shopkeeper opens the app for, one tap away. */
export function HomePage() {
  const { pick, cls, ur } = useUiLanguage()
  const layout = useAppearance((look) => look.dashboardLayout)
  const name = useSession((session) => session.me?.user.name)
    ?.trim()
    .split(/\s+/)[0]
  const jobs = jobsFor(useTradeLines())
  const greeting = pick(`home.greet.${partOfDay()}`)
  return (
    <div className="flex flex-col gap-4">
      <h1 className={`font-bold ${cls('xl')}`}>
        {name ? `${greeting}${ur ? '، ' : ', '}${name}` : greeting}
      </h1>
      <div className="grid grid-cols-2 gap-3">
        {jobs.slice(0, 2).map((job, i) => (
          <MainJob key={job.id} job={job} colours={layout === 'bold' ? boldColours[i] : undefined} />
        ))}
      </div>
      <FastActions jobs={jobs.slice(2)} layout={layout} />
    </div>
  )
}

const boldColours = ['bg-emerald text-white', 'bg-night text-white']

function MainJob({
  job,
  colours = jobColours[job.colours].tile,
}: {
  job: ShopJob
  colours?: string | undefined
}) {
  const { pick, cls } = useUiLanguage()
  const { to, label, hint, icon: Icon } = job
  return (
    <Link
      to={to}
      className={`flex min-h-32 flex-col justify-between gap-2 rounded-card p-4 transition hover:shade active:scale-[0.98] ${colours}`}
    >
      <span className="flex items-center justify-between">
        <Icon size={30} />
        <DirChevron className="opacity-60" />
      </span>
      <span>
        <span className={`block font-bold ${cls('xl')}`}>{pick(label)}</span>
        {hint && <span className={`block ${cls('sm')}`}>{pick(hint)}</span>}
      </span>
    </Link>
  )
}

/** The other jobs, smaller: a grid, a row of round icons, or pills. */
function FastActions({ jobs, layout }: { jobs: ShopJob[]; layout: Look['dashboardLayout'] }) {
  const { pick, cls, ur } = useUiLanguage()
  const design = actionDesigns[layout] ?? pills
  return (
    <div className={design.list}>
      {jobs.map(({ id, to, label, icon: Icon, colours }) => (
        <Link
          key={id}
          to={to}
          className={`font-semibold transition hover:shade ${ur ? cls('sm') : 'text-[0.8125rem] leading-tight'} ${design.job(jobColours[colours])}`}
        >
          <span className={design.icon(jobColours[colours])}>
            <Icon size={20} />
          </span>
          {pick(label)}
        </Link>
      ))}
    </div>
  )
}

interface ActionDesign {
  list: string
  job: (colours: JobColours) => string
  icon: (colours: JobColours) => string
}

const pills: ActionDesign = {
  list: 'flex flex-wrap gap-2',
  job: () => 'flex min-h-12 items-center gap-2 rounded-full border border-line bg-surface ps-1.5 pe-4',
  icon: ({ tile }: JobColours) => `grid size-9 place-items-center rounded-full ${tile}`,
}

const actionDesigns: Record<Look['dashboardLayout'], ActionDesign> = {
  classic: pills,
  simple: { ...pills, icon: ({ icon }) => `grid size-9 place-items-center rounded-full bg-ground ${icon}` },
  tiles: {
    list: 'grid grid-cols-3 gap-2 wide:grid-cols-4',
    job: ({ tile }) =>
      `flex min-h-26 flex-col items-center justify-center gap-2.5 rounded-card p-2 text-center ${tile}`,
    icon: () => '',
  },
  bold: {
    list: '-mx-4 flex gap-1 overflow-x-auto px-4 pb-2',
    // On every phone half a job is seen at the edge: there are more.
    job: () => 'flex w-[min(20vw,5rem)] shrink-0 flex-col items-center gap-2.5 text-center',
    icon: ({ tile }) => `grid size-14 place-items-center rounded-full ${tile}`,
  },
}
