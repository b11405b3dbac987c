import type { ReactNode } from 'react'

/** The goods of a form. On a phone they scroll in themselves: under two hundred rows the money would be out of reach. */
export const LinesBox = ({ children }: { children: ReactNode }) => (
  <div className="max-h-[45vh] overflow-y-auto rounded-card @3xl:max-h-none">{children}</div>
)
