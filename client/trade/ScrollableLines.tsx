import type { ReactNode } from 'react'

/**
 * The goods of a form. On a phone this list scrolls by itself, so that the payment below stays within reach even with two hundred
 * rows.
 */
export const ScrollableLines = ({ children }: { children: ReactNode }) => (
  <div className="max-h-[45vh] overflow-y-auto rounded-card @columns:max-h-none">{children}</div>
)
