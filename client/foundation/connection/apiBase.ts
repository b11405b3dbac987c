/** Where the shop server stands. Empty: where these pages come from. A build for another place sets it. */
export const apiBase: string = (import.meta.env.VITE_API_BASE ?? '').replace(/\/$/, '')
