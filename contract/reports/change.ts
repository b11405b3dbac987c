/** Returns the change in whole percent, or null if the earlier value is 0 or too small for a meaningful comparison. */
export function changePct(now: number, before: number) {
  const pct = before ? Math.round(((now - before) / Math.abs(before)) * 100) || 0 : null
  return pct !== null && Math.abs(pct) < 1000 ? pct : null
}
