import { Device } from '../../../contract/stock/devices.ts'
import { aRecord } from '../../testing/blank.ts'

/** A phone in stock with a cost of 40,000 and an asking price of 45,000. */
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
