import type { BodyAt } from '../../contract/paths.ts'
import { normalizeSerial } from '../../contract/stock/values.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import { digitsOnly } from '../foundation/format/numbers.ts'

export const useDeviceOptionsQuery = () => useShopQuery('/api/v1/devices/options')

export const useAddDeviceEvent = () =>
  useShopMutation(
    'POST',
    ({ id }: BodyAt<'POST', `/api/v1/devices/${string}/events`> & { id: string }) =>
      `/api/v1/devices/${id}/events`,
    {
      body: ({ id, ...event }) => event,
    },
  )

/** Finds a unit by its IMEI. Nothing is requested until the text is a complete IMEI. */
export function useImeiLookupQuery(text: string) {
  const digits = digitsOnly(text)
  return useShopQuery(digits.length === 15 ? `/api/v1/devices/imei/${digits}` : null)
}

/** Finds a unit by its serial number. A text that has only digits is an unfinished IMEI, so it isn't searched. */
export function useSerialLookupQuery(text: string) {
  const serial = normalizeSerial(text)
  const isSerial = serial.length >= 4 && /\D/.test(serial)
  return useShopQuery(isSerial ? `/api/v1/devices/imei/${encodeURIComponent(serial)}` : null)
}
