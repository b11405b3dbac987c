import { customers } from './customers.ts'
import { requests } from './requests.ts'
import { support } from './support.ts'
import { usage } from './usage.ts'

export const controlRoutes = [customers, support, requests, usage].flat()
