import type { TextKey } from '../../texts/index.ts'
import { Text } from '../kit/index.ts'

/** A less important action below the main button. */
export function TextButton({ text, ...rest }: { text: TextKey; onClick: () => void; disabled?: boolean }) {
  return (
    <button type="button" {...rest} className="min-h-11 disabled:opacity-40">
      <Text text={text} tone="emerald-deep" bold />
    </button>
  )
}
