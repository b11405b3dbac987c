import { SegmentedChoice } from '../../foundation/kit/index.ts'

const styles = ['classic', 'thermal', 'a4'] as const
type DeviceStyle = (typeof styles)[number]

const place = 'device.style'

export function readDeviceStyle(): DeviceStyle {
  try {
    const stored = localStorage.getItem(place)
    return styles.find((style) => style === stored) ?? 'classic'
  } catch {
    return 'classic'
  }
}

function saveDeviceStyle(style: DeviceStyle) {
  try {
    localStorage.setItem(place, style)
  } catch {
    // Without storage the choice lasts until the page closes.
  }
}

/** Details, or the unit as it prints. One choice holds for every unit. */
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
      options={styles.map((style) => ({ value: style, text: `dl.styles.${style}` as const }))}
      value={value}
      onChange={(style) => {
        saveDeviceStyle(style)
        onChange(style)
      }}
    />
  </div>
)
