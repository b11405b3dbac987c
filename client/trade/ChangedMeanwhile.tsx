import { Notice, Text } from '../foundation/kit/index.ts'
import { withValues } from '../foundation/text/translator.ts'

/** Over a bill that is being edited, after another has changed the saved one. */
export function ChangedMeanwhile({ gone }: { gone: string[] }) {
  return (
    <Notice title="sedit.changed">
      {gone.length > 0 && (
        <Text text={withValues('sedit.cameBack', { what: gone.join(', ') })} size="sm" bold />
      )}
    </Notice>
  )
}
