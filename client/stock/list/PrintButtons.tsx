import { Printer } from 'lucide-react'
import type { FilePath } from '../../../contract/paths.ts'
import { ExportButtons, usePrinting, withQuery } from '../../foundation/documents/index.ts'
import { Button, ErrorNote } from '../../foundation/kit/index.ts'

interface Props {
  path: FilePath
  /** The name of the saved files. */
  fileName: string
  /** Makes the print button the main button of its card. */
  isMainButton?: boolean
  testid?: string
}

/** Prints an A4 list with one tap, or saves it as a file. */
export function PrintButtons({ path, fileName, isMainButton = false, testid }: Props) {
  const print = usePrinting()
  return (
    <div className="space-y-2">
      <div className="flex gap-2">
        <Button
          type="button"
          className="min-w-0 flex-1"
          variant={isMainButton ? 'primary' : 'secondary'}
          size="md"
          text="tally.print"
          icon={<Printer size={20} className="shrink-0" />}
          loading={print.isPending}
          data-testid={testid}
          onClick={() => print.start(withQuery(path, 'format=pdf'))}
        />
        <ExportButtons path={path} name={fileName} />
      </div>
      <ErrorNote error={print.error} />
    </div>
  )
}
