import { Camera, ScanLine } from 'lucide-react'
import { type ChangeEvent, useRef, useState } from 'react'
import { readPhotoWithAi } from '../connection/files.ts'
import { useAiStatusQuery } from '../connection/reads.ts'
import { useTradeLines } from '../connection/session.ts'
import { imeiLength } from '../format/identity.ts'
import { BottomSheet } from '../kit/BottomSheet.tsx'
import { Button, IconCaption } from '../kit/Button.tsx'
import { Text } from '../kit/Text.tsx'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { CameraScanView, ScanHint } from './CameraScanView.tsx'
import { cameraAvailable } from './camera.ts'
import { decodeImageFile } from './decode.ts'

interface Props {
  onImei: (imei: string) => void
  /** Receives a code that isn't an IMEI, read from a photo. */
  onCode?: (code: string) => void
  size?: 'lg' | 'sm'
  /** An IMEI to ignore, because another field of the form already has it. */
  exclude?: string | undefined
  /** The field is for the phone's second IMEI. */
  second?: boolean
  /** Scans items, which have no IMEI. */
  ofItems?: boolean
}

/**
 * Scans an IMEI with the camera, or reads it from a photo. Other codes are only read from photos, because the box of a laptop has
 * several codes and the user must choose one.
 */
export function ScanButton({ onImei, onCode, size = 'lg', exclude, second = false, ofItems = false }: Props) {
  const { pick } = useUiLanguage()
  const { mobiles } = useTradeLines()
  const seeksImei = mobiles && !ofItems
  const canAskServer = useAiStatusQuery().data?.reads_photos ?? false
  const photo = useRef<HTMLInputElement>(null)
  const [filming, setFilming] = useState(false)
  const [reading, setReading] = useState(false)
  const [offered, setOffered] = useState<string[]>([])
  const [notFound, setNotFound] = useState(false)

  const takePhoto = () => {
    setFilming(false)
    setNotFound(false)
    photo.current!.click()
  }
  const take = (imei: string) => {
    setFilming(false)
    setOffered([])
    onImei(imei)
  }

  const readPhoto = async (file: File) => {
    const isWanted = (code: string) => code !== '' && code !== exclude
    const codes = (await decodeImageFile(file, onCode !== undefined)).filter(isWanted)
    const [code] = codes
    if (onCode && code && codes.length === 1 && !isFifteenDigits(code)) return onCode(code)

    const imeis = code || !canAskServer ? codes : (await askServer(file)).filter(isWanted)
    if (imeis.length > 1) setOffered(imeis)
    else if (imeis[0]) onImei(imeis[0])
    else setNotFound(true)
  }
  const photoChosen = async ({ target }: ChangeEvent<HTMLInputElement>) => {
    const file = target.files?.[0]
    if (!file) return
    setReading(true)
    setNotFound(false)
    await readPhoto(file).catch(() => setNotFound(true))
    setReading(false)
    // Reset the field. Otherwise choosing the same picture again would not trigger a change event.
    target.value = ''
  }

  return (
    <>
      <button
        type="button"
        aria-label={pick('scan.button')}
        aria-busy={reading || undefined}
        disabled={reading}
        onClick={() => (seeksImei && cameraAvailable() ? setFilming(true) : takePhoto())}
        className={`flex shrink-0 flex-col items-center justify-center gap-0.5 rounded-control px-1 text-emerald-deep transition hover:shade active:scale-95 ${size === 'lg' ? 'min-h-14 min-w-14' : 'min-h-12 min-w-12'}`}
      >
        <ScanLine size={size === 'lg' ? 22 : 18} />
        <IconCaption k={reading ? 'scan.reading' : 'scan.button'} />
      </button>
      <input
        ref={photo}
        type="file"
        accept="image/*"
        capture="environment"
        hidden
        data-testid="scan-photo"
        onChange={photoChosen}
      />

      <BottomSheet open={filming} onClose={() => setFilming(false)} title="scan.title">
        <CameraScanView onImei={take} onPhoto={takePhoto} exclude={exclude} second={second} />
      </BottomSheet>

      <BottomSheet
        open={offered.length > 0}
        onClose={() => setOffered([])}
        title={seeksImei ? 'scan.pick' : 'scan.pickCode'}
      >
        <div className="flex flex-col gap-3">
          {offered.map((imei) => (
            <button
              key={imei}
              type="button"
              onClick={() => take(imei)}
              className="number min-h-16 rounded-control border border-line bg-surface px-4 text-xl font-bold break-all transition active:scale-[0.985]"
            >
              {imei}
            </button>
          ))}
        </div>
      </BottomSheet>

      <BottomSheet
        open={notFound}
        onClose={() => setNotFound(false)}
        title={seeksImei ? 'scan.title' : 'scan.button'}
      >
        <div className="flex flex-col gap-3">
          <Text text={!seeksImei ? 'scan.noCode' : exclude ? 'scan.noOtherImei' : 'scan.notFound'} bold />
          {seeksImei ? <ScanHint /> : <Text text="scan.holdSteady" tone="muted" />}
          <Button type="button" full text="scan.again" icon={<Camera size={20} />} onClick={takePhoto} />
        </div>
      </BottomSheet>
    </>
  )
}

const isFifteenDigits = (code: string) => code.length === imeiLength && /^\d+$/.test(code)

/** Lets the server read the photo. Returns nothing on any error, because the user only needs to know that no IMEI was found. */
const askServer = (photo: File) =>
  readPhotoWithAi(photo, 'imei').then(
    ({ imei1, imei2 }) => [imei1, imei2],
    () => [],
  )
