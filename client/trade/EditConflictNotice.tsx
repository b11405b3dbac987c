import { Notice, Text } from '../foundation/kit/index.ts'
import { withValues } from '../foundation/text/translator.ts'

/** Shown above a bill that is being edited, if somebody else has changed the saved bill in the meantime. */
export function EditConflictNotice({ removedGoods }: { removedGoods: string[] }) {
  return (
    <Notice title="sedit.changed">
      {removedGoods.length > 0 && (
        <Text text={withValues('sedit.cameBack', { what: removedGoods.join(', ') })} size="sm" bold />
      )}
    </Notice>
  )
}
