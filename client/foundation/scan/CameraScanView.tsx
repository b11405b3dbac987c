import { Camera } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { Button } from '../kit/Button.tsx'
import { Text } from '../kit/Text.tsx'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { scanWithCamera } from './camera.ts'

interface Props {
  onImei: (imei: string) => void
  /** The user wants to take a photo instead. */
  onPhoto: () => void
  exclude?: string | undefined
  /** Scans the phone's second IMEI. `exclude` is the first one. */
  isSecondImei: boolean
}

/** Shows the live camera. It is switched off when an IMEI was read or the view is closed. */
export function CameraScanView({ onImei, onPhoto, exclude: excludedImei, isSecondImei }: Props) {
  const video = useRef<HTMLVideoElement>(null)
  const [hasFailed, setHasFailed] = useState(false)
  const handleImei = useEffectEvent(onImei)

  useEffect(() => {
    let isClosed = false
    let stopCamera: (() => void) | undefined
    scanWithCamera(video.current!, (imei) => handleImei(imei), excludedImei).then(
      (stop) => {
        stopCamera = stop
        if (isClosed) stopCamera()
      },
      () => setHasFailed(!isClosed),
    )
    return () => {
      isClosed = true
      stopCamera?.()
    }
  }, [excludedImei])

  return (
    <div className="flex flex-col gap-4">
      <div hidden={hasFailed} className="relative aspect-4/3 overflow-hidden rounded-card bg-black">
        <video ref={video} muted playsInline className="size-full object-cover" />
        <div className="absolute inset-x-6 top-1/2 h-0.5 -translate-y-1/2 rounded-full bg-payable" />
      </div>
      {hasFailed ? (
        <Text text="scan.noCamera" tone="payable" />
      ) : excludedImei ? (
        <Text text={isSecondImei ? 'scan.otherImei' : 'scan.firstImei'} tone="muted" />
      ) : (
        <ScanHint />
      )}
      <Button
        type="button"
        variant={hasFailed ? 'primary' : 'secondary'}
        full
        text="scan.usePhoto"
        icon={<Camera size={20} />}
        onClick={onPhoto}
      />
    </div>
  )
}

/** Explains where to point the camera. The code *#06# runs from left to right even in an Urdu text. */
export function ScanHint() {
  const { ur, pick } = useUiLanguage()
  const hint = pick('scan.hint')
  return <Text text={{ en: ur ? hint.replace('*#06#', '\u2066$&\u2069') : hint }} tone="muted" />
}
