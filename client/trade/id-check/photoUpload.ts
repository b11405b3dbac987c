import { useMutation } from '@tanstack/react-query'
import { shrinkPhoto, type UploadPurpose, uploadFile } from '../../foundation/connection/files.ts'
import { replaceOnDisk } from '../../foundation/connection/indexedDb.ts'

// Earlier releases kept photos of identity cards on this device. Delete them.
replaceOnDisk('check-photos', '', null)

/** The mutation key for the uploads of a phone's check. The check can't be saved while one of them is running. */
export const uploadMutationKey = (unitId: string) => ({ mutationKey: ['id-check-upload', unitId] })

export type PhotoUpload = ReturnType<typeof usePhotoUpload>

/** Uploads the photo for one field of the check. */
export const usePhotoUpload = (unitId: string, purpose: UploadPurpose, onStored: (path: string) => void) =>
  useMutation({
    ...uploadMutationKey(unitId),
    mutationFn: async (photo: File) => uploadFile(await shrinkPhoto(photo), purpose),
    onSuccess: onStored,
  })
