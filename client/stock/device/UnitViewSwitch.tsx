/*
 * Renders the control that picks the view of a unit and keeps the pick for the next visit.
 */
import {
  readTextFromLocalStorage,
  writeTextToLocalStorage,
} from '../../foundation/connection/localStorage.ts'
import { SegmentedChoice } from '../../foundation/kit/index.ts'

const unitViews = ['classic', 'thermal', 'a4'] as const
type UnitView = (typeof unitViews)[number]

/**
 * `DeviceStyleSwitch.tsx` reads and writes the same key with the same values, so a change to
 * either has to be made in both.
 */
const storageKey = 'device.style'

export const readUnitView = (): UnitView =>
  unitViews.find((view) => view === readTextFromLocalStorage(storageKey)) ?? 'classic'

/** Switches between the details of a unit and its printed sheets. The choice applies to all units. */
export const UnitViewSwitch = ({
  value,
  onChange,
}: {
  value: UnitView
  onChange: (view: UnitView) => void
}) => (
  <div className="max-w-md">
    <SegmentedChoice
      label="dl.title"
      help="dl.styles"
      options={unitViews.map((view) => ({ value: view, text: `dl.styles.${view}` as const }))}
      value={value}
      onChange={(view) => {
        // Stored first, so that `readUnitView` already returns the new view while `onChange` runs.
        writeTextToLocalStorage(storageKey, view)
        onChange(view)
      }}
    />
  </div>
)
