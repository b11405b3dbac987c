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
  isSecondImei?: boolean
  /** Scans items, which have no IMEI. */
  forItems?: boolean
}

/**
 * Scans an IMEI with the camera, or reads it from a photo. Other codes are only read from photos, because the box of a laptop has
 * several codes and the user must choose one.
 */
export function ScanButton({
  onImei,
  onCode,
  size = 'lg',
  exclude: excludedImei,
  isSecondImei = false,
  forItems = false,
}: Props) {
  const { pick } = useUiLanguage()
  const { mobiles: sellsMobiles } = useTradeLines()
  const expectsImei = sellsMobiles && !forItems
  const canReadWithAi = useAiStatusQuery().data?.configured ?? false
  const photoInput = useRef<HTMLInputElement>(null)
  const [isCameraOpen, setCameraOpen] = useState(false)
  const [isReading, setReading] = useState(false)
  const [codeChoices, setCodeChoices] = useState<string[]>([])
  const [hasFoundNothing, setHasFoundNothing] = useState(false)

  const takePhoto = () => {
    setCameraOpen(false)
    setHasFoundNothing(false)
    photoInput.current!.click()
  }
  const chooseImei = (imei: string) => {
    setCameraOpen(false)
    setCodeChoices([])
    onImei(imei)
  }

  const readPhoto = async (file: File) => {
    const isWanted = (code: string) => code !== '' && code !== excludedImei
    const codes = (await decodeImageFile(file, onCode !== undefined)).filter(isWanted)
    const [code] = codes
    if (onCode && code && codes.length === 1 && !isFifteenDigits(code)) return onCode(code)

    const imeis =
      code || !expectsImei || !canReadWithAi ? codes : (await readImeisWithAi(file)).filter(isWanted)
    if (imeis.length > 1) setCodeChoices(imeis)
    else if (imeis[0]) onImei(imeis[0])
    else setHasFoundNothing(true)
  }
  const handlePhoto = async ({ target }: ChangeEvent<HTMLInputElement>) => {
    const file = target.files?.[0]
    if (!file) return
    setReading(true)
    setHasFoundNothing(false)
    await readPhoto(file).catch(() => setHasFoundNothing(true))
    setReading(false)
    // Reset the field. Otherwise choosing the same picture again would not trigger a change event.
    target.value = ''
  }

  return (
    <>
      <button
        type="button"
        aria-label={pick('scan.button')}
        aria-busy={isReading || undefined}
        disabled={isReading}
        onClick={() => (expectsImei && cameraAvailable() ? setCameraOpen(true) : takePhoto())}
        className={`flex shrink-0 flex-col items-center justify-center gap-0.5 rounded-control px-1 text-emerald-deep transition hover:shade active:scale-95 ${size === 'lg' ? 'min-h-14 min-w-14' : 'min-h-12 min-w-12'}`}
      >
        <ScanLine size={size === 'lg' ? 22 : 18} />
        <IconCaption text={isReading ? 'scan.reading' : 'scan.button'} />
      </button>
      <input
        ref={photoInput}
        type="file"
        accept="image/*"
        capture="environment"
        hidden
        data-testid="scan-photo"
        onChange={handlePhoto}
      />

      <BottomSheet open={isCameraOpen} onClose={() => setCameraOpen(false)} title="scan.title">
        <CameraScanView
          onImei={chooseImei}
          onPhoto={takePhoto}
          exclude={excludedImei}
          isSecondImei={isSecondImei}
        />
      </BottomSheet>

      <BottomSheet
        open={codeChoices.length > 0}
        onClose={() => setCodeChoices([])}
        title={expectsImei ? 'scan.pick' : 'scan.pickCode'}
      >
        <div className="flex flex-col gap-3">
          {codeChoices.map((imei) => (
            <button
              key={imei}
              type="button"
              onClick={() => chooseImei(imei)}
              className="number min-h-16 rounded-control border border-line bg-surface px-4 text-xl font-bold break-all transition active:scale-[0.985]"
            >
              {imei}
            </button>
          ))}
        </div>
      </BottomSheet>

      <BottomSheet
        open={hasFoundNothing}
        onClose={() => setHasFoundNothing(false)}
        title={expectsImei ? 'scan.title' : 'scan.button'}
      >
        <div className="flex flex-col gap-3">
          <Text text={expectsImei ? 'scan.notFound' : 'scan.noCode'} bold />
          {expectsImei ? <ScanHint /> : <Text text="scan.holdSteady" tone="muted" />}
          <Button type="button" full text="scan.again" icon={<Camera size={20} />} onClick={takePhoto} />
        </div>
      </BottomSheet>
    </>
  )
}

const isFifteenDigits = (code: string) => code.length === imeiLength && /^\d+$/.test(code)

/** Lets the server read the photo. Returns nothing on any error, because the user only needs to know that no IMEI was found. */
const readImeisWithAi = (photo: File) =>
  readPhotoWithAi(photo, 'imei').then(
    ({ imei1, imei2 }) => [imei1, imei2],
    () => [],
  )
