import { Notice, Text } from '../foundation/kit/index.ts'
import { fill } from '../foundation/text/translator.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'

/** Over a bill that is being edited, after another has changed the saved one. */
export function ChangedMeanwhile({ gone }: { gone: string[] }) {
  const { pick } = useUiLanguage()
  return (
    <Notice title="sedit.changed">
      {gone.length > 0 && (
        <Text text={{ en: fill(pick('sedit.cameBack'), { what: gone.join(', ') }) }} size="sm" bold />
      )}
    </Notice>
  )
}
