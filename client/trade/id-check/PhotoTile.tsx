import { Camera, Check } from 'lucide-react'
import { useRef } from 'react'
import type { UploadPurpose } from '../../foundation/connection/files.ts'
import { useStoredPicture } from '../../foundation/connection/storedPicture.ts'
import { ErrorNote, Text } from '../../foundation/kit/index.ts'
import type { TextKey } from '../../texts/index.ts'
import { usePhotoUpload } from './storedPictures.ts'

interface Props {
  label: TextKey
  purpose: UploadPurpose
  path: string | null | undefined
  onChange: (path: string) => void
}

/** One photograph of a check. A tap opens the camera, also to take it again. */
export function PhotoTile({ label, purpose, path, onChange }: Props) {
  const input = useRef<HTMLInputElement>(null)
  const picture = useStoredPicture(path)
  const upload = usePhotoUpload(purpose, onChange)
  return (
    <div className="min-w-0 space-y-2">
      <button
        type="button"
        disabled={upload.isPending}
        onClick={() => input.current!.click()}
        className="block w-full space-y-1.5 rounded-control"
      >
        <span
          className={`relative flex aspect-4/3 flex-col items-center justify-center gap-1 overflow-hidden rounded-control border bg-ground text-muted hover:shade ${path ? 'border-emerald' : 'border-dashed border-edge'}`}
        >
          {picture && <img src={picture} alt="" className="absolute inset-0 size-full object-cover" />}
          {path ? (
            <span
              data-testid="photo-stored"
              className="absolute end-2 top-2 rounded-full bg-emerald p-1 text-white"
            >
              <Check size={16} strokeWidth={3} />
            </span>
          ) : (
            <>
              <Camera size={26} />
              <Text text="verify.takePhoto" size="sm" tone="muted" align="center" />
            </>
          )}
        </span>
        <Text text={upload.isPending ? { en: '…' } : label} size="sm" align="center" bold />
      </button>
      <input
        ref={input}
        type="file"
        accept="image/*"
        capture="environment"
        hidden
        data-testid={`photo-${label}`}
        onChange={({ target }) => {
          const photo = target.files?.[0]
          if (photo) upload.mutate(photo)
          // Or choosing the same photo again would change nothing.
          target.value = ''
        }}
      />
      <ErrorNote error={upload.error} />
    </div>
  )
}
