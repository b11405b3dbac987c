/** The URL of the shop server. Empty: the server that delivered this page. */
export const apiBase: string = (import.meta.env.VITE_API_BASE ?? '').replace(/\/$/, '')
