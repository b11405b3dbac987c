/** In whole percent. Against nothing, or next to nothing, there is no change to tell. */
export function changePct(now: number, before: number) {
  const pct = before ? Math.round(((now - before) / Math.abs(before)) * 100) || 0 : null
  return pct !== null && Math.abs(pct) < 1000 ? pct : null
}
