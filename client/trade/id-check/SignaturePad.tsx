import { useMutation } from '@tanstack/react-query'
import { type PointerEvent, type RefObject, useEffect, useRef, useState } from 'react'
import { uploadFile } from '../../foundation/connection/files.ts'
import { useStoredPicture } from '../../foundation/connection/storedPicture.ts'
import { Badge, Button, ErrorNote, FieldLabel, LinkButton } from '../../foundation/kit/index.ts'
import { uploads } from './storedPictures.ts'

export interface SignatureProps {
  path: string | null
  onSigned: (path: string) => void
  /** Stores what is drawn and was not stored yet: by the time that the check is saved, the seller has left. */
  drawn: RefObject<(() => Promise<string>) | null>
}

/** The seller's signature, given with a finger or the mouse. */
export function SignaturePad({ path, onSigned, drawn }: SignatureProps) {
  const [isSigningAgain, setSigningAgain] = useState(false)
  const picture = useStoredPicture(path)
  if (!path || isSigningAgain)
    return (
      <Pad
        drawn={drawn}
        onSigned={(stored) => {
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
        <LinkButton text="verify.signAgain" onClick={() => setSigningAgain(true)} />
      </div>
    </div>
  )
}

// White in the dark look too: the ink is dark, as it will be printed.
const paper = 'block h-[160px] w-full overflow-hidden rounded-control border border-edge bg-white'

function Pad({ onSigned, drawn }: Omit<SignatureProps, 'path'>) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const last = useRef<[number, number]>(null)
  const [isDrawn, setDrawn] = useState(false)
  const save = useMutation({
    ...uploads,
    mutationFn: async () => uploadFile(await toPng(canvas.current!), 'signature'),
    onSuccess: (path) => onSigned(path),
  })
  useEffect(() => {
    drawn.current = isDrawn ? () => save.mutateAsync() : null
    return () => {
      drawn.current = null
    }
  })

  const draw = ({ currentTarget: pad, clientX, clientY }: PointerEvent<HTMLCanvasElement>) => {
    const box = pad.getBoundingClientRect()
    // In the picture's own dots: the phone may have been turned since the first stroke.
    const to: [number, number] = [
      ((clientX - box.left) * pad.width) / box.width,
      ((clientY - box.top) * pad.height) / box.height,
    ]
    const pen = pad.getContext('2d')!
    pen.lineWidth = 2.6 * devicePixelRatio
    pen.lineCap = 'round'
    pen.lineJoin = 'round'
    pen.strokeStyle = '#0e1613'
    pen.beginPath()
    pen.moveTo(...(last.current ?? to))
    pen.lineTo(...to)
    pen.stroke()
    last.current = to
  }
  const press = (event: PointerEvent<HTMLCanvasElement>) => {
    if (!isDrawn) erase()
    event.currentTarget.setPointerCapture(event.pointerId)
    draw(event)
    setDrawn(true)
  }
  const lift = () => {
    last.current = null
  }
  /** Giving a canvas its size empties it. */
  const erase = () => {
    const pad = canvas.current!
    pad.width = pad.clientWidth * devicePixelRatio
    pad.height = pad.clientHeight * devicePixelRatio
    setDrawn(false)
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
          onPointerMove={(event) => last.current && draw(event)}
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
          disabled={!isDrawn || save.isPending}
          onClick={erase}
        />
        <Button
          type="button"
          size="md"
          className="flex-1"
          text="verify.saveSign"
          disabled={!isDrawn}
          loading={save.isPending}
          onClick={() => save.mutate()}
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
