import { useMutation } from '@tanstack/react-query'
import { type UploadPurpose, uploadFile } from '../../foundation/connection/files.ts'

/** Marks the uploads of a check: it is not saved while one of its pictures is on the way. */
export const uploads = { mutationKey: ['id-check-upload'] }

export const usePhotoUpload = (purpose: UploadPurpose, onStored: (path: string) => void) =>
  useMutation({
    ...uploads,
    mutationFn: async (photo: File) => uploadFile(await shrink(photo).catch(() => photo), purpose),
    onSuccess: (path) => onStored(path),
  })

const longestSide = 2000

/** A camera's photo has many megabytes, and the seller waits while it goes up. This keeps a card's small print readable. */
async function shrink(photo: File): Promise<File> {
  if (photo.size < 600_000) return photo
  const picture = await createImageBitmap(photo)
  const scale = Math.min(1, longestSide / Math.max(picture.width, picture.height))
  const canvas = new OffscreenCanvas(Math.round(picture.width * scale), Math.round(picture.height * scale))
  canvas.getContext('2d')!.drawImage(picture, 0, 0, canvas.width, canvas.height)
  picture.close()
  return new File([await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.85 })], 'photo.jpg')
}
