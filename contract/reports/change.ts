/** In whole percent. Against nothing there is no change to tell. */
export const changePct = (now: number, before: number) =>
  before ? Math.round(((now - before) / Math.abs(before)) * 100) || 0 : null
