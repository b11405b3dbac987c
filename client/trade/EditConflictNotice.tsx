import { Notice, Text } from '../foundation/kit/index.ts'
import { withValues } from '../foundation/text/translator.ts'

/** Shown above a bill that is being edited, if somebody else has changed the saved bill in the meantime. */
export function EditConflictNotice({ gone }: { gone: string[] }) {
  return (
    <Notice title="sedit.changed">
      {gone.length > 0 && (
        <Text text={withValues('sedit.cameBack', { what: gone.join(', ') })} size="sm" bold />
      )}
    </Notice>
  )
}
