/** As Node, PostgreSQL, and the file system of the embedded one say that a disk or a quota is used up. */
export function isDiskFull(error: unknown): boolean {
  const { code, errno } = (error ?? {}) as { code?: string; errno?: number }
  return ['ENOSPC', 'EDQUOT', '53100'].includes(code ?? '') || (!code && (errno === 51 || errno === 19))
}
