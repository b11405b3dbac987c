import { Device } from '../../../contract/stock/devices.ts'
import { aRecord } from '../../testing/blank.ts'

/** A phone on the shelf that cost 40,000, for which 45,000 is asked. */
export const aUnit = (changes: Partial<Device> = {}): Device =>
  aRecord(Device, {
    id: 'a15',
    brand_name: 'Samsung',
    model_name: 'Galaxy A15',
    imei1: '356938035643809',
    cost_price: 40_000,
    asking_price: 45_000,
    ...changes,
  })
