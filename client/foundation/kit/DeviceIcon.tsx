import { Laptop, type LucideIcon, Smartphone } from 'lucide-react'
import { forwardRef } from 'react'
import { useTradeLines } from '../connection/session.ts'

/** The icon for the shop's devices: a phone, or a laptop if the shop sells no phones. */
export const DeviceIcon: LucideIcon = forwardRef((props, ref) => {
  const Icon = useTradeLines().mobiles ? Smartphone : Laptop
  return <Icon ref={ref} {...props} />
})
