/** Returns the change in whole percent, or null if the earlier value is 0 or too small for a meaningful comparison. */
export function changePct(latest: number, previous: number) {
  const pct = previous ? Math.round(((latest - previous) / Math.abs(previous)) * 100) || 0 : null
  return pct !== null && Math.abs(pct) < 1000 ? pct : null
}
