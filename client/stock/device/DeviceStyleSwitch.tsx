/*
 * Remembers in local storage how units are shown, so the choice survives a reload, and renders the
 * control that changes it.
 */
import {
  readTextFromLocalStorage,
  writeTextToLocalStorage,
} from '../../foundation/connection/localStorage.ts'
import { SegmentedChoice } from '../../foundation/kit/index.ts'

const deviceStyles = ['classic', 'thermal', 'a4'] as const
type DeviceStyle = (typeof deviceStyles)[number]

const storageKey = 'device.style'

/**
 * A missing or unknown stored text matches no entry, so 'classic' is returned, while a stored 'a4'
 * comes back as 'a4'.
 */
export const readDeviceStyle = (): DeviceStyle =>
  deviceStyles.find((style) => style === readTextFromLocalStorage(storageKey)) ?? 'classic'

/** Switches between the details of a unit and its printed sheets. The choice applies to all units. */
export const DeviceStyleSwitch = ({
  value,
  onChange,
}: {
  value: DeviceStyle
  onChange: (style: DeviceStyle) => void
}) => (
  <div className="max-w-md">
    <SegmentedChoice
      label="dl.title"
      help="dl.styles"
      options={deviceStyles.map((style) => ({ value: style, text: `dl.styles.${style}` as const }))}
      value={value}
      onChange={(style) => {
        writeTextToLocalStorage(storageKey, style)
        onChange(style)
      }}
    />
  </div>
)
