import { useMutation } from '@tanstack/react-query'
import { useEffect, useEffectEvent } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Verification } from '../../../contract/stock/id-check.ts'
import { shrinkPhoto, type UploadPurpose, uploadFile } from '../../foundation/connection/files.ts'
import { readFromIndexedDb, writeToIndexedDb } from '../../foundation/connection/indexedDb.ts'
import { useSession } from '../../foundation/connection/session.ts'

/*
 * Keeps the pictures of unsaved ID checks on this device. The seller may have left before an upload ends, so they can't be taken
 * again.
 */

/** The mutation key for the uploads of a phone's check. The check can't be saved while one of them is running. */
export const uploadsOf = (unit: string) => ({ mutationKey: ['id-check-upload', unit] })

interface Taken {
  /** Identifies the user, the phone, the seller and the field. */
  id: string
  at: number
  /** The path of the picture that this photo replaces. */
  instead: string | undefined
  photo?: File | undefined
  path?: string
}

const place = 'check-photos'
/**
 * Pictures are deleted from this device after this many milliseconds (six days), because the server deletes unused ones after a
 * week.
 */
const longestRest = 6 * 24 * 3_600_000
const taken = new Map<string, Taken>()
const underWay = new Map<Taken, Promise<string>>()
/** The latest photo chosen for each field, to ignore an older one whose resizing takes longer. */
const chosen = new Map<string, object>()

function keep(one: Taken) {
  taken.set(one.id, one)
  writeToIndexedDb(place, [[one.id, one]])
}

function forget(isOver: (one: Taken) => unknown) {
  const over = [...taken.values()].filter(isOver)
  for (const { id } of over) taken.delete(id)
  if (over.length)
    writeToIndexedDb(
      place,
      over.map(({ id }) => [id, null]),
    )
}

/** Deletes old pictures, and those of other users, so that nobody finds photos of identity cards on this device. */
function forgetOthers() {
  const { me } = useSession.getState()
  forget(({ id, at }) => at < Date.now() - longestRest || (me && !id.startsWith(me.user.id)))
}
const joined = readFromIndexedDb<Taken>(place).then((kept) => {
  for (const one of kept) if (!taken.has(one.id)) taken.set(one.id, one)
  forgetOthers()
})
useSession.subscribe(forgetOthers)

/** After a check was saved, deletes the copies of its pictures on this device. */
export function forgetSaved(check: Verification) {
  const named = Object.values(check).flat()
  forget(({ path }) => path && named.includes(path))
}

/** Resizes and uploads a photo. Returns `undefined` if a newer photo has replaced it. */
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

/** Uploads the photo for one field of the check. Restores a photo that was taken for this field before and isn't saved yet. */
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
