import { Camera, Check } from 'lucide-react'
import { useRef } from 'react'
import { useStoredPicture } from '../../foundation/connection/storedPicture.ts'
import { ErrorNote, Text } from '../../foundation/kit/index.ts'
import type { TextKey } from '../../texts/index.ts'
import type { PhotoUpload } from './photoUpload.ts'

interface Props {
  label: TextKey
  path: string | null | undefined
  upload: PhotoUpload
}

/** One photo of a check. A tap takes it, or takes it again. */
export function PhotoTile({ label, path, upload }: Props) {
  const inputRef = useRef<HTMLInputElement>(null)
  const pictureUrl = useStoredPicture(path)
  return (
    <div className="min-w-0 space-y-2">
      <button
        type="button"
        onClick={() => inputRef.current!.click()}
        className="block w-full space-y-1.5 rounded-control"
      >
        <span
          className={`relative flex aspect-4/3 flex-col items-center justify-center gap-1 overflow-hidden rounded-control border bg-ground text-muted hover:shade ${path ? 'border-emerald' : 'border-dashed border-edge'}`}
        >
          {pictureUrl && (
            <img src={pictureUrl} alt="" className="absolute inset-0 size-full bg-white object-cover" />
          )}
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
        ref={inputRef}
        type="file"
        accept="image/*"
        capture="environment"
        hidden
        data-testid={`photo-${label}`}
        onChange={({ target }) => {
          const photo = target.files?.[0]
          if (photo) upload.mutate(photo)
          // Reset the field. Otherwise choosing the same photo again would not trigger a change event.
          target.value = ''
        }}
      />
      <ErrorNote error={upload.error} />
    </div>
  )
}
