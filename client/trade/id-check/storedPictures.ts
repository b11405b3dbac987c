import { useMutation } from '@tanstack/react-query'
import { useRef } from 'react'
import { shrinkPhoto, type UploadPurpose, uploadFile } from '../../foundation/connection/files.ts'

/** Marks the uploads of a check: it is not saved while one of its pictures is on the way. */
export const uploads = { mutationKey: ['id-check-upload'] }

export type PhotoUpload = ReturnType<typeof usePhotoUpload>

/** Of one field of the check: the newest photo is kept, whichever arrives last. */
export function usePhotoUpload(purpose: UploadPurpose, onStored: (path: string) => void) {
  const newest = useRef<File>(undefined)
  return useMutation({
    ...uploads,
    onMutate: (photo: File) => {
      newest.current = photo
    },
    mutationFn: async (photo: File) => uploadFile(await shrinkPhoto(photo), purpose),
    onSuccess: (path, photo) => {
      if (newest.current === photo) onStored(path)
    },
  })
}
