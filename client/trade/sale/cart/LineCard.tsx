import { Trash2 } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { hasMouse, IconButton } from '../../../foundation/kit/index.ts'

interface Props {
  head: ReactNode
  onRemove: () => void
  children: ReactNode
}

/** The frame of a line. On a computer, a new line gets the focus, so that its price can be typed directly. */
export function LineCard({ head, onRemove, children }: Props) {
  const cardRef = useRef<HTMLDivElement>(null)
  // Focus before the browser paints: on a slow device, the first digit of the price would otherwise be lost.
  useLayoutEffect(() => {
    if (!hasMouse()) return
    const firstField = cardRef.current!.querySelector<HTMLInputElement>('input[data-first]')
    firstField?.focus()
    firstField?.select()
  }, [])
  return (
    <div ref={cardRef} data-testid="cart-line" data-part="lines" className="card space-y-3 p-4">
      <div className="flex items-start gap-2">
        <div className="min-w-0 flex-1 space-y-1">{head}</div>
        <IconButton icon={<Trash2 size={20} />} label="crud.delete" onClick={onRemove} />
      </div>
      {children}
    </div>
  )
}
