/*
 * Collects the facts about a unit that its main table leaves out and shows them in one card:
 * technical specs, the result of each lock check, patch details and notes. The specs come ready as
 * labelled rows from `specRows`, chosen by the unit's category. Lock checks are stored as an
 * object, so they are first put into the order defined for that category. If none of the four
 * parts has content, nothing is drawn.
 */
import type { Device } from '../../../contract/stock/devices.ts'
import { lockCheckItems } from '../../../contract/stock/values.ts'
import { HelpButton, KeyValueRow, Section, Text } from '../../foundation/kit/index.ts'
import { buildTextKey, translator } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { specRows } from '../units/specs.ts'

/** Shows the technical details, lock checks and notes of a unit, if it has any. */
export function DeviceSpecs({ unit }: { unit: Device }) {
  const { pick, cls } = useUiLanguage()
  const specs = specRows(unit.category, unit.specs, translator.lookup)
  // The cast allows a search for any stored key. A key that isn't in the list for this category
  // gives -1, so it is still shown, before the known ones.
  const lockCheckIndex = (item: string) => (lockCheckItems[unit.category] as readonly string[]).indexOf(item)
  // Sorts a new array, so the unit itself stays unchanged. If the first item has position 2 and
  // the second position 0, the difference is 2, which is positive, so the second one moves ahead.
  const lockChecks = Object.entries(unit.lock_checks ?? {}).sort(
    ([a], [b]) => lockCheckIndex(a) - lockCheckIndex(b),
  )
  // Leaves out the whole section, so that a unit without such details has no heading above an
  // empty card.
  if (!specs.length && !lockChecks.length && !unit.patch_details && !unit.notes) return null
  return (
    <Section title="stock.device" help="stock.deviceInfo">
      <div className="card gap-x-10 px-4 py-2 *:break-inside-avoid wide:columns-2">
        {specs.map(({ label, value, help }) => (
          <KeyValueRow key={label} k={label} v={value} help={help} />
        ))}
        {lockChecks.length > 0 && (
          <div className="space-y-1 py-2">
            <span className="flex items-center gap-1">
              <Text text="devx.lock.title" size="sm" tone="muted" />
              <HelpButton term="device.lock" size="sm" />
            </span>
            {lockChecks.map(([item, state]) => (
              <p
                key={item}
                className={`font-semibold ${cls('sm')} ${state === 'not_cleared' ? 'text-payable' : 'text-ink'}`}
              >
                {pick(buildTextKey('devx.lock.', item))}: {pick(`devx.lock.${state}`)}
              </p>
            ))}
          </div>
        )}
        {unit.patch_details && (
          <KeyValueRow k="stock.patchDetails" help="device.patch" v={unit.patch_details} />
        )}
        {unit.notes && <KeyValueRow k="common.notes" help="common.notes" v={unit.notes} />}
      </div>
    </Section>
  )
}
