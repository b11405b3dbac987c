import { Camera, Check } from 'lucide-react'
import { useRef, useState } from 'react'
import { ApiError } from '../../foundation/connection/requests.ts'
import { useStoredPicture } from '../../foundation/connection/storedPicture.ts'
import { BottomSheet, Button, ErrorNote, InlineButton, Text } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import type { PhotoUpload } from './photoUpload.ts'

interface Props {
  label: TextKey
  path: string | null | undefined
  /** Absent: the photo can only be viewed. */
  upload?: PhotoUpload
}

/** One photo of a check. A tap takes the photo, or enlarges it if it was taken already. */
export function PhotoTile({ label, path, upload }: Props) {
  const inputRef = useRef<HTMLInputElement>(null)
  const [isOpen, setOpen] = useState(false)
  const pictureUrl = useStoredPicture(path)
  const openCamera = () => inputRef.current!.click()
  const uploadError = upload?.error
  return (
    <div className="min-w-0 space-y-2">
      <button
        type="button"
        disabled={upload?.isPending}
        onClick={() => (path ? setOpen(true) : openCamera())}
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
        <Text text={upload?.isPending ? { en: '…' } : label} size="sm" align="center" bold />
      </button>
      {upload && (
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
      )}
      <ErrorNote error={uploadError} />
      {uploadError instanceof ApiError && uploadError.code !== 'unreadable_photo' && (
        <InlineButton text="offline.retry" onClick={() => upload!.mutate(upload!.variables!)} />
      )}
      <BottomSheet open={isOpen} onClose={() => setOpen(false)} title={label}>
        <div className="space-y-4">
          <LargePicture pictureUrl={pictureUrl} label={label} />
          {upload && (
            <Button
              full
              type="button"
              variant="secondary"
              icon={<Camera size={20} />}
              text="verify.takeAgain"
              onClick={() => {
                setOpen(false)
                openCamera()
              }}
            />
          )}
        </div>
      </BottomSheet>
    </div>
  )
}

/** The photo at the width of the sheet. A tap zooms in. */
function LargePicture({ pictureUrl, label }: { pictureUrl: string | undefined; label: TextKey }) {
  const { pick } = useUiLanguage()
  const [isZoomedIn, setZoomedIn] = useState(false)
  return (
    <div dir="ltr" className="max-h-[65dvh] overflow-auto rounded-control border border-line bg-ground">
      <button
        type="button"
        aria-pressed={isZoomedIn}
        onClick={() => setZoomedIn(!isZoomedIn)}
        className={`block ${isZoomedIn ? 'w-[250%] cursor-zoom-out' : 'w-full cursor-zoom-in'}`}
      >
        <img src={pictureUrl} alt={pick(label)} className="w-full bg-white" />
      </button>
    </div>
  )
}
