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
export const uploadMutationKey = (unitId: string) => ({ mutationKey: ['id-check-upload', unitId] })

interface StoredPhoto {
  /** Identifies the user, the phone, the seller and the field. */
  id: string
  at: number
  /** The path of the picture that this photo replaces. */
  instead: string | undefined
  photo?: File | undefined
  path?: string
}

const storageKey = 'check-photos'
/**
 * Pictures are deleted from this device after this many milliseconds (six days), because the server deletes unused ones after a
 * week.
 */
const maxAgeMs = 6 * 24 * 3_600_000
const storedPhotos = new Map<string, StoredPhoto>()
const runningUploads = new Map<StoredPhoto, Promise<string>>()
/** The latest photo chosen for each field, to ignore an older one whose resizing takes longer. */
const latestChoices = new Map<string, object>()

function storePhoto(storedPhoto: StoredPhoto) {
  storedPhotos.set(storedPhoto.id, storedPhoto)
  writeToIndexedDb(storageKey, [[storedPhoto.id, storedPhoto]])
}

function deletePhotos(isObsolete: (storedPhoto: StoredPhoto) => unknown) {
  const obsoletePhotos = [...storedPhotos.values()].filter(isObsolete)
  for (const { id } of obsoletePhotos) storedPhotos.delete(id)
  if (obsoletePhotos.length)
    writeToIndexedDb(
      storageKey,
      obsoletePhotos.map(({ id }) => [id, null]),
    )
}

/** Deletes old pictures, and those of other users, so that nobody finds photos of identity cards on this device. */
function deleteObsoletePhotos() {
  const { me } = useSession.getState()
  deletePhotos(({ id, at }) => at < Date.now() - maxAgeMs || (me && !id.startsWith(me.user.id)))
}
const photosLoaded = readFromIndexedDb<StoredPhoto>(storageKey).then((loadedPhotos) => {
  for (const storedPhoto of loadedPhotos)
    if (!storedPhotos.has(storedPhoto.id)) storedPhotos.set(storedPhoto.id, storedPhoto)
  deleteObsoletePhotos()
})
useSession.subscribe(deleteObsoletePhotos)

/** After a check was saved, deletes the copies of its pictures on this device. */
export function deletePhotosOfCheck(check: Verification) {
  const savedPaths = Object.values(check).flat()
  deletePhotos(({ path }) => path && savedPaths.includes(path))
}

/** Resizes and uploads a photo. Returns `undefined` if a newer photo has replaced it. */
async function uploadPhoto(
  id: string,
  photo: File,
  purpose: UploadPurpose,
  replacedPath: string | undefined,
): Promise<string | undefined> {
  const choice = {}
  latestChoices.set(id, choice)
  let storedPhoto = storedPhotos.get(id)
  if (!storedPhoto || storedPhoto.photo !== photo) {
    storedPhoto = { id, at: Date.now(), instead: replacedPath, photo: await shrinkPhoto(photo) }
    if (latestChoices.get(id) !== choice) return
    storePhoto(storedPhoto)
  }
  const upload = runningUploads.get(storedPhoto) ?? uploadFile(storedPhoto.photo!, purpose)
  runningUploads.set(storedPhoto, upload)
  const path = await upload.finally(() => runningUploads.delete(storedPhoto))
  if (storedPhotos.get(id) !== storedPhoto) return
  storePhoto(Object.assign(storedPhoto, { photo: undefined, path }))
  return path
}

export type PhotoUpload = ReturnType<typeof usePhotoUpload>

/** Uploads the photo for one field of the check. Restores a photo that was taken for this field before and isn't saved yet. */
export function usePhotoUpload(
  { id: unitId, source_party_id }: Device,
  purpose: UploadPurpose,
  field: keyof Verification,
  savedCheck: Verification,
  onStored: (path: string) => void,
) {
  const userId = useSession(({ me }) => me?.user.id)
  const id = [userId, unitId, source_party_id, field].join('/')
  const savedPath = [savedCheck[field]].flat()[0]?.toString()
  const upload = useMutation({
    ...uploadMutationKey(unitId),
    mutationFn: (photo: File) => uploadPhoto(id, photo, purpose, savedPath),
    onSuccess: (path) => path && onStored(path),
  })
  const restorePhoto = useEffectEvent(({ instead: replacedPath, path, photo }: StoredPhoto) => {
    if (replacedPath !== savedPath) return
    if (path) onStored(path)
    else if (photo) upload.mutate(photo)
  })
  useEffect(() => {
    let isMounted = true
    void photosLoaded.then(() => {
      const storedPhoto = storedPhotos.get(id)
      if (isMounted && storedPhoto) restorePhoto(storedPhoto)
    })
    return () => {
      isMounted = false
    }
  }, [id])
  return upload
}
