import { useMutation } from '@tanstack/react-query'
import { type PointerEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import { uploadFile } from '../../foundation/connection/files.ts'
import { useStoredPicture } from '../../foundation/connection/storedPicture.ts'
import { useDraftState } from '../../foundation/drafts.ts'
import { Badge, Button, ErrorNote, FieldLabel, InlineButton } from '../../foundation/kit/index.ts'
import { uploadsOf } from './storedPictures.ts'

export interface SignatureProps {
  unit: Device
  path: string | null
  onSigned: (path: string) => void
  /** The form calls this function before it saves the check, to upload the signature. */
  drawn: RefObject<(() => Promise<string>) | null>
  /** The name of the draft that keeps the drawing until it is uploaded. */
  draft: string
}

/** The strokes in pixels of the picture, not of the screen: the phone may be rotated between two strokes. */
interface Drawing {
  width: number
  height: number
  strokes: Dot[][]
}
type Dot = [x: number, y: number]

/** Lets the seller sign. The drawing is saved on this device until it is uploaded, because the seller may have left by then. */
export function SignaturePad({ unit, path, onSigned, drawn, draft }: SignatureProps) {
  const [drawing, setDrawing] = useDraftState<Drawing | null>(draft, null)
  const [isSigningAgain, setSigningAgain] = useState(drawing !== null)
  const picture = useStoredPicture(path)
  if (!path || isSigningAgain)
    return (
      <Pad
        unit={unit}
        drawn={drawn}
        drawing={drawing}
        onDrawn={setDrawing}
        onSigned={(stored) => {
          setDrawing(null)
          setSigningAgain(false)
          onSigned(stored)
        }}
      />
    )
  return (
    <div>
      <div className={paper}>
        {picture && <img src={picture} alt="" className="size-full object-contain" />}
      </div>
      <div className="flex items-center justify-between gap-3">
        <Badge text="verify.signed" tone="ok" />
        <InlineButton text="verify.signAgain" onClick={() => setSigningAgain(true)} />
      </div>
    </div>
  )
}

// White in dark mode too, because the ink is dark, as in print.
const paper = 'block h-[160px] w-full overflow-hidden rounded-control border border-edge bg-white'

interface PadProps extends Pick<SignatureProps, 'unit' | 'onSigned' | 'drawn'> {
  drawing: Drawing | null
  onDrawn: (drawing: Drawing | null) => void
}

function Pad({ unit, onSigned, drawn, drawing, onDrawn }: PadProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const stroke = useRef<Dot[]>(null)
  const save = useMutation({
    ...uploadsOf(unit.id),
    mutationFn: async () => uploadFile(await toPng(canvas.current!), 'signature'),
    onSuccess: (path) => onSigned(path),
  })
  useEffect(() => {
    drawn.current = drawing ? () => save.mutateAsync() : null
    return () => {
      drawn.current = null
    }
  })
  useLayoutEffect(() => show(canvas.current!, drawing), [drawing])

  const draw = ({ currentTarget: pad, clientX, clientY }: PointerEvent<HTMLCanvasElement>) => {
    const box = pad.getBoundingClientRect()
    const to: Dot = [
      Math.round(((clientX - box.left) * pad.width) / box.width),
      Math.round(((clientY - box.top) * pad.height) / box.height),
    ]
    drawLine(pad, stroke.current!.at(-1) ?? to, to)
    stroke.current!.push(to)
  }
  const press = (event: PointerEvent<HTMLCanvasElement>) => {
    if (!drawing) show(event.currentTarget, null)
    event.currentTarget.setPointerCapture(event.pointerId)
    stroke.current = []
    draw(event)
  }
  const lift = ({ currentTarget: { width, height } }: PointerEvent<HTMLCanvasElement>) => {
    if (stroke.current) onDrawn({ width, height, strokes: [...(drawing?.strokes ?? []), stroke.current] })
    stroke.current = null
  }

  return (
    <div className="space-y-2">
      <div>
        <FieldLabel label="verify.signHere" help="stock.verify.signature" />
        <canvas
          ref={canvas}
          data-testid="signature-pad"
          className={`${paper} cursor-crosshair touch-none`}
          onPointerDown={press}
          onPointerMove={(event) => stroke.current && draw(event)}
          onPointerUp={lift}
          onPointerCancel={lift}
          onPointerLeave={lift}
        />
      </div>
      <ErrorNote error={save.error} />
      <div className="flex gap-2">
        <Button
          type="button"
          variant="secondary"
          size="md"
          text="verify.clearSign"
          disabled={!drawing || save.isPending}
          onClick={() => onDrawn(null)}
        />
        <Button
          type="button"
          size="md"
          className="flex-1"
          text="verify.saveSign"
          disabled={!drawing}
          loading={save.isPending}
          onClick={() => save.mutate()}
        />
      </div>
    </div>
  )
}

/** Clears the canvas by setting its size, and draws the strokes again. */
function show(pad: HTMLCanvasElement, drawing: Drawing | null) {
  pad.width = drawing?.width ?? pad.clientWidth * devicePixelRatio
  pad.height = drawing?.height ?? pad.clientHeight * devicePixelRatio
  for (const stroke of drawing?.strokes ?? [])
    for (const [index, to] of stroke.entries()) drawLine(pad, stroke[index - 1] ?? to, to)
}

function drawLine(pad: HTMLCanvasElement, from: Dot, to: Dot) {
  const pen = pad.getContext('2d')!
  pen.lineWidth = 2.6 * devicePixelRatio
  pen.lineCap = 'round'
  pen.lineJoin = 'round'
  pen.strokeStyle = '#0e1613'
  pen.beginPath()
  pen.moveTo(...from)
  pen.lineTo(...to)
  pen.stroke()
}

async function toPng(canvas: HTMLCanvasElement): Promise<File> {
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  if (!picture) throw new Error('The drawing could not be made a picture')
  return new File([picture], 'signature.png', { type: 'image/png' })
}
