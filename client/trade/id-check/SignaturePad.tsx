import { useMutation } from '@tanstack/react-query'
import { type PointerEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import { uploadFile } from '../../foundation/connection/files.ts'
import { useStoredPicture } from '../../foundation/connection/storedPicture.ts'
import { Badge, Button, ErrorNote, FieldLabel, InlineButton } from '../../foundation/kit/index.ts'
import { uploadMutationKey } from './photoUpload.ts'

export interface SignatureProps {
  unit: Device
  path: string | null
  onSigned: (path: string) => void
  /** The form calls this function before it saves the check, to upload the signature. */
  uploadRef: RefObject<(() => Promise<string>) | null>
}

/** The strokes in pixels of the picture, not of the screen: the phone may be rotated between two strokes. */
interface Drawing {
  width: number
  height: number
  strokes: Point[][]
}
type Point = [x: number, y: number]

/** Lets the seller sign. */
export function SignaturePad({ unit, path, onSigned, uploadRef }: SignatureProps) {
  const [drawing, setDrawing] = useState<Drawing | null>(null)
  const [isSigningAgain, setSigningAgain] = useState(false)
  const pictureUrl = useStoredPicture(path)
  if (!path || isSigningAgain)
    return (
      <DrawingArea
        unit={unit}
        uploadRef={uploadRef}
        drawing={drawing}
        onDrawn={setDrawing}
        onSigned={(storedPath) => {
          setDrawing(null)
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

interface DrawingAreaProps extends Pick<SignatureProps, 'unit' | 'onSigned' | 'uploadRef'> {
  drawing: Drawing | null
  onDrawn: (drawing: Drawing | null) => void
}

function DrawingArea({ unit, onSigned, uploadRef, drawing, onDrawn }: DrawingAreaProps) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const strokeRef = useRef<Point[]>(null)
  const uploadMutation = useMutation({
    ...uploadMutationKey(unit.id),
    mutationFn: async () => uploadFile(await toPng(canvasRef.current!), 'signature'),
    onSuccess: (path) => onSigned(path),
  })
  useEffect(() => {
    uploadRef.current = drawing ? () => uploadMutation.mutateAsync() : null
    return () => {
      uploadRef.current = null
    }
  })
  useLayoutEffect(() => redraw(canvasRef.current!, drawing), [drawing])

  const continueStroke = ({ currentTarget: canvas, clientX, clientY }: PointerEvent<HTMLCanvasElement>) => {
    const bounds = canvas.getBoundingClientRect()
    const point: Point = [
      Math.round(((clientX - bounds.left) * canvas.width) / bounds.width),
      Math.round(((clientY - bounds.top) * canvas.height) / bounds.height),
    ]
    drawLine(canvas, strokeRef.current!.at(-1) ?? point, point)
    strokeRef.current!.push(point)
  }
  const startStroke = (event: PointerEvent<HTMLCanvasElement>) => {
    if (!drawing) redraw(event.currentTarget, null)
    event.currentTarget.setPointerCapture(event.pointerId)
    strokeRef.current = []
    continueStroke(event)
  }
  const endStroke = ({ currentTarget: { width, height } }: PointerEvent<HTMLCanvasElement>) => {
    if (strokeRef.current)
      onDrawn({ width, height, strokes: [...(drawing?.strokes ?? []), strokeRef.current] })
    strokeRef.current = null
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
          onPointerMove={(event) => strokeRef.current && continueStroke(event)}
          onPointerUp={endStroke}
          onPointerCancel={endStroke}
          onPointerLeave={endStroke}
        />
      </div>
      <ErrorNote error={uploadMutation.error} />
      <div className="flex gap-2">
        <Button
          type="button"
          variant="secondary"
          size="md"
          text="verify.clearSign"
          disabled={!drawing || uploadMutation.isPending}
          onClick={() => onDrawn(null)}
        />
        <Button
          type="button"
          size="md"
          className="flex-1"
          text="verify.saveSign"
          disabled={!drawing}
          loading={uploadMutation.isPending}
          onClick={() => uploadMutation.mutate()}
        />
      </div>
    </div>
  )
}

/** Clears the canvas by setting its size, and draws the strokes again. */
function redraw(canvas: HTMLCanvasElement, drawing: Drawing | null) {
  canvas.width = drawing?.width ?? canvas.clientWidth * devicePixelRatio
  canvas.height = drawing?.height ?? canvas.clientHeight * devicePixelRatio
  for (const stroke of drawing?.strokes ?? [])
    for (const [index, point] of stroke.entries()) drawLine(canvas, stroke[index - 1] ?? point, point)
}

function drawLine(canvas: HTMLCanvasElement, from: Point, to: Point) {
  const context = canvas.getContext('2d')!
  context.lineWidth = 2.6 * devicePixelRatio
  context.lineCap = 'round'
  context.lineJoin = 'round'
  context.strokeStyle = '#0e1613'
  context.beginPath()
  context.moveTo(...from)
  context.lineTo(...to)
  context.stroke()
}

async function toPng(canvas: HTMLCanvasElement): Promise<File> {
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  if (!picture) throw new Error('The drawing could not be made a picture')
  return new File([picture], 'signature.png', { type: 'image/png' })
}
