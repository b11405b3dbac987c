import { useMutation } from '@tanstack/react-query'
import { useEffect, useEffectEvent } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Verification } from '../../../contract/stock/id-check.ts'
import { shrinkPhoto, type UploadPurpose, uploadFile } from '../../foundation/connection/files.ts'
import { readFromDisk, writeToDisk } from '../../foundation/connection/indexedDb.ts'
import { useSession } from '../../foundation/connection/session.ts'

/*
 * When a photo has gone up its form may be closed, and by then the seller has left. So whatever was taken for a check stays on this
 * device until it is saved: the photo until the server has it, and then its path.
 */

/** Marks the uploads of a phone's check: it is not saved while one of its pictures is on the way. */
export const uploadsOf = (unit: string) => ({ mutationKey: ['id-check-upload', unit] })

interface Taken {
  /** Who took it, of which phone and seller, and what it shows. */
  id: string
  at: number
  /** The saved picture whose place it takes. Once another is saved there, that one stays. */
  instead: string | undefined
  photo?: File | undefined
  path?: string
}

const place = 'check-photos'
/** In milliseconds. The server keeps a picture for a week that no record names. */
const longestRest = 6 * 24 * 3_600_000
const taken = new Map<string, Taken>()
const underWay = new Map<Taken, Promise<string>>()
/** Whose turn it is for each of them: the newest photo is kept, whichever is made smaller first. */
const chosen = new Map<string, object>()

function keep(one: Taken) {
  taken.set(one.id, one)
  writeToDisk(place, [[one.id, one]])
}

function forget(isOver: (one: Taken) => unknown) {
  const over = [...taken.values()].filter(isOver)
  for (const { id } of over) taken.delete(id)
  if (over.length)
    writeToDisk(
      place,
      over.map(({ id }) => [id, null]),
    )
}

/** The next one at this device finds no photos of identity cards. */
function forgetOthers() {
  const { me } = useSession.getState()
  forget(({ id, at }) => at < Date.now() - longestRest || (me && !id.startsWith(me.user.id)))
}
const joined = readFromDisk<Taken>(place).then((kept) => {
  for (const one of kept) if (!taken.has(one.id)) taken.set(one.id, one)
  forgetOthers()
})
useSession.subscribe(forgetOthers)

/** The check names them now. */
export function forgetSaved(check: Verification) {
  const named = Object.values(check).flat()
  forget(({ path }) => path && named.includes(path))
}

/** Nothing, when a newer photo has taken its place. */
async function store(
  id: string,
  photo: File,
  purpose: UploadPurpose,
  instead: string | undefined,
): Promise<string | undefined> {
  const turn = {}
  chosen.set(id, turn)
  let one = taken.get(id)
  if (!one || one.photo !== photo) {
    one = { id, at: Date.now(), instead, photo: await shrinkPhoto(photo) }
    if (chosen.get(id) !== turn) return
    keep(one)
  }
  const answer = underWay.get(one) ?? uploadFile(one.photo!, purpose)
  underWay.set(one, answer)
  const path = await answer.finally(() => underWay.delete(one))
  if (taken.get(id) !== one) return
  keep(Object.assign(one, { photo: undefined, path }))
  return path
}

export type PhotoUpload = ReturnType<typeof usePhotoUpload>

/** Of one field of the check. What was taken for it before, and isn't saved yet, is found again. */
export function usePhotoUpload(
  { id: unit, source_party_id }: Device,
  purpose: UploadPurpose,
  field: keyof Verification,
  saved: Verification,
  onStored: (path: string) => void,
) {
  const user = useSession(({ me }) => me?.user.id)
  const id = [user, unit, source_party_id, field].join('/')
  const stands = [saved[field]].flat()[0]?.toString()
  const upload = useMutation({
    ...uploadsOf(unit),
    mutationFn: (photo: File) => store(id, photo, purpose, stands),
    onSuccess: (path) => path && onStored(path),
  })
  const findAgain = useEffectEvent(({ instead, path, photo }: Taken) => {
    if (instead !== stands) return
    if (path) onStored(path)
    else if (photo) upload.mutate(photo)
  })
  useEffect(() => {
    let isOpen = true
    void joined.then(() => {
      const one = taken.get(id)
      if (isOpen && one) findAgain(one)
    })
    return () => {
      isOpen = false
    }
  }, [id])
  return upload
}
