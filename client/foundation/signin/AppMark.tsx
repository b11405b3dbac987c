/** The app's logo: a phone with a tick that is also the V of the name. */
export function AppMark({ className = '' }: { className?: string }) {
  return (
    <svg viewBox="0 0 48 48" className={className} aria-hidden="true">
      <rect width="48" height="48" rx="13" fill="#fff" />
      <rect
        x="14.5"
        y="7.5"
        width="19"
        height="33"
        rx="4.5"
        fill="none"
        className="stroke-emerald"
        strokeWidth="3"
      />
      <path
        d="m19 21 5 8 9.5-15"
        fill="none"
        className="stroke-gold"
        strokeWidth="4"
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </svg>
  )
}
