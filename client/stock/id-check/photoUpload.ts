import { useMutation } from '@tanstack/react-query'
import { shrinkPhoto, type UploadPurpose, uploadFile } from '../../foundation/connection/files.ts'

/** The mutation key for the uploads of a phone's check. The check can't be saved while one of them is running. */
export const uploadMutationOptions = (unitId: string) => ({ mutationKey: ['id-check-upload', unitId] })

export type PhotoUpload = ReturnType<typeof usePhotoUpload>

/** Uploads the photo for one field of the check. The photo itself doesn't stay on this device, because several people may use it. */
export function usePhotoUpload(unitId: string, purpose: UploadPurpose, onStored: (path: string) => void) {
  const upload = useMutation({
    ...uploadMutationOptions(unitId),
    mutationFn: async (photo: File) => uploadFile(await shrinkPhoto(photo), purpose),
  })
  // `mutate` calls `onSuccess` only for the photo that was chosen last, even if an earlier photo takes longer to upload.
  return { ...upload, mutate: (photo: File) => upload.mutate(photo, { onSuccess: onStored }) }
}
