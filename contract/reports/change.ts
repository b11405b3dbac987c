/** Returns the change in whole percent, or null if the earlier value is 0. */
export const changePct = (latest: number, previous: number) =>
  previous ? Math.round(((latest - previous) / Math.abs(previous)) * 100) || 0 : null
