import { useMutation } from '@tanstack/react-query'
import { type PointerEvent, type RefObject, useEffect, useRef, useState } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import { uploadFile } from '../../foundation/connection/files.ts'
import { useStoredPicture } from '../../foundation/connection/storedPicture.ts'
import { Badge, Button, ErrorNote, FieldLabel, InlineButton } from '../../foundation/kit/index.ts'
import { uploadMutationOptions } from './photoUpload.ts'

export interface SignatureProps {
  unit: Device
  path: string | null
  onSigned: (path: string) => void
  /** The form calls this function before it saves the check, to upload the signature. */
  uploadSignatureRef: RefObject<(() => Promise<string>) | null>
}

/** Lets the seller sign with a finger or the mouse. */
export function SignaturePad({ unit, path, onSigned, uploadSignatureRef }: SignatureProps) {
  const [isSigningAgain, setSigningAgain] = useState(false)
  const pictureUrl = useStoredPicture(path)
  if (!path || isSigningAgain)
    return (
      <DrawingArea
        unit={unit}
        uploadSignatureRef={uploadSignatureRef}
        onSigned={(storedPath) => {
          setSigningAgain(false)
          onSigned(storedPath)
        }}
      />
    )
  return (
    <div>
      <div className={paperClass}>
        {pictureUrl && <img src={pictureUrl} alt="" className="size-full object-contain" />}
      </div>
      <div className="flex items-center justify-between gap-3">
        <Badge text="verify.signed" tone="ok" />
        <InlineButton text="verify.signAgain" onClick={() => setSigningAgain(true)} />
      </div>
    </div>
  )
}

// White in dark mode too, because the ink is dark, as in print.
const paperClass = 'block h-[160px] w-full overflow-hidden rounded-control border border-edge bg-white'

function DrawingArea({ unit, onSigned, uploadSignatureRef }: Omit<SignatureProps, 'path'>) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const [isDrawn, setDrawn] = useState(false)
  const uploadMutation = useMutation({
    ...uploadMutationOptions(unit.id),
    mutationFn: async () => uploadFile(await toPng(canvasRef.current!), 'signature'),
    onSuccess: (path) => onSigned(path),
  })
  useEffect(() => {
    uploadSignatureRef.current = isDrawn ? () => uploadMutation.mutateAsync() : null
    return () => {
      uploadSignatureRef.current = null
    }
  })
  const clear = () => {
    // Setting the size of a canvas also clears the drawing.
    const canvas = canvasRef.current!
    canvas.width = canvas.clientWidth * devicePixelRatio
    canvas.height = canvas.clientHeight * devicePixelRatio
    setDrawn(false)
  }
  const draw = ({
    currentTarget: canvas,
    clientX,
    clientY,
    buttons,
    type,
  }: PointerEvent<HTMLCanvasElement>) => {
    if (!buttons) return
    const context = canvas.getContext('2d')!
    const bounds = canvas.getBoundingClientRect()
    const x = ((clientX - bounds.left) * canvas.width) / bounds.width
    const y = ((clientY - bounds.top) * canvas.height) / bounds.height
    if (type === 'pointerdown') {
      context.lineWidth = 2.6 * devicePixelRatio
      context.lineCap = 'round'
      context.lineJoin = 'round'
      context.strokeStyle = '#0e1613'
      context.beginPath()
      context.moveTo(x, y)
    }
    context.lineTo(x, y)
    context.stroke()
  }
  const startStroke = (event: PointerEvent<HTMLCanvasElement>) => {
    if (!isDrawn) clear()
    event.currentTarget.setPointerCapture(event.pointerId)
    draw(event)
    setDrawn(true)
  }

  return (
    <div className="space-y-2">
      <div>
        <FieldLabel label="verify.signHere" help="stock.verify.signature" />
        <canvas
          ref={canvasRef}
          data-testid="signature-pad"
          className={`${paperClass} cursor-crosshair touch-none`}
          onPointerDown={startStroke}
          onPointerMove={draw}
        />
      </div>
      <ErrorNote error={uploadMutation.error} />
      <div className="flex gap-2">
        <Button
          type="button"
          variant="secondary"
          size="md"
          text="verify.clearSign"
          disabled={!isDrawn || uploadMutation.isPending}
          onClick={clear}
        />
        <Button
          type="button"
          size="md"
          className="flex-1"
          text="verify.saveSign"
          disabled={!isDrawn}
          loading={uploadMutation.isPending}
          onClick={() => uploadMutation.mutate()}
        />
      </div>
    </div>
  )
}

async function toPng(canvas: HTMLCanvasElement): Promise<File> {
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  if (!picture) throw new Error('The drawing could not be made a picture')
  return new File([picture], 'signature.png', { type: 'image/png' })
}
