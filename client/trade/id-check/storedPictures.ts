import { useMutation } from '@tanstack/react-query'
import { shrinkPhoto, type UploadPurpose, uploadFile } from '../../foundation/connection/files.ts'

/** Marks the uploads of a check: it is not saved while one of its pictures is on the way. */
export const uploads = { mutationKey: ['id-check-upload'] }

export const usePhotoUpload = (purpose: UploadPurpose, onStored: (path: string) => void) =>
  useMutation({
    ...uploads,
    mutationFn: async (photo: File) => uploadFile(await shrinkPhoto(photo), purpose),
    onSuccess: (path) => onStored(path),
  })
