import { Refusal } from './http/refusal.ts'

/** The error numbers with which the embedded database reports a full disk, or a full quota of the user. */
const embeddedDiskFullErrnos = [51, 19]

/** Whether an error means that the disk is full. Node, PostgreSQL and the embedded database report this differently. */
export function isDiskFull(error: unknown): boolean {
  const { code, errno } = (error ?? {}) as { code?: string; errno?: number }
  return (
    ['ENOSPC', 'EDQUOT', '53100'].includes(code ?? '') ||
    (!code && embeddedDiskFullErrnos.includes(errno ?? 0))
  )
}

export const diskFullAtStartMessage =
  'The disk is full. Make room on it, then start again. Everything that was saved is still there.'

let lastLoggedAt = 0

/** Creates the refusal for a full disk, and logs the problem at most once an hour. */
export function diskFullRefusal(): Refusal {
  if (Date.now() - lastLoggedAt > 3_600_000) {
    lastLoggedAt = Date.now()
    console.error('The disk is full: nothing is saved until there is room on it again.')
  }
  return new Refusal('disk_full')
}
