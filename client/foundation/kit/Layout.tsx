import type { ReactNode } from 'react'

const splits = {
  even: '@3xl:grid-cols-2',
  'narrow-wide': '@3xl:grid-cols-[minmax(0,1fr)_minmax(0,1.9fr)]',
  'wide-narrow': '@3xl:grid-cols-[minmax(0,1.9fr)_minmax(0,1fr)]',
}

/** A long page: two `Column`s, one under the other on a phone and side by side at a desk. */
export const Columns = ({
  split = 'even',
  children,
}: {
  split?: keyof typeof splits
  children: ReactNode
}) => (
  <div className="@container w-full">
    <div className={`grid grid-cols-1 items-start gap-x-6 gap-y-4 ${splits[split]}`}>{children}</div>
  </div>
)

/** `stays`: a short column that remains in sight while the other one scrolls. */
export const Column = ({ stays = false, children }: { stays?: boolean; children: ReactNode }) => (
  <div className={`min-w-0 space-y-4 ${stays ? 'top-24 @3xl:sticky' : ''}`}>{children}</div>
)

/**
 * The last child of a page, wizard or sheet: its buttons stay in reach of the thumb, however long it is. On a phone's page
 * it stands above the navigation; in a sheet its shadow covers the lower margin.
 */
export const BottomBar = ({ onCard = false, children }: { onCard?: boolean; children: ReactNode }) => (
  <div
    className={`no-print sticky bottom-[calc(4rem+env(safe-area-inset-bottom))] z-10 -mx-1 flex items-center gap-2 px-1 py-2.5 *:min-w-0 in-data-sheet:bottom-0 in-data-sheet:bg-surface in-data-sheet:pb-0 in-data-sheet:shadow-[0_2.2rem_var(--surface)] wide:bottom-0 ${onCard ? 'bg-surface' : 'bg-ground'}`}
  >
    {children}
  </div>
)
