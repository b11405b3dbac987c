import { FileText, Printer } from 'lucide-react'
import type { ReactNode } from 'react'
import { DocLanguageToggle, SharePdfPanel, usePrinting } from '../../foundation/documents/index.ts'
import { BottomBar, Button, ErrorNote } from '../../foundation/kit/index.ts'

interface Props {
  id: string
  no: string
  /** The bill was just saved, so the print button has the focus. */
  isNew?: boolean
  /** The page's other buttons. They stand between printing and the PDF. */
  children?: ReactNode
}

/** Prints a sale's bill for the customer: on a roll, on A4, or as a PDF. */
export function PrintBill({ id, no, isNew = false, children }: Props) {
  const printing = usePrinting()
  const print = (format: 'thermal' | 'a4') => printing.start(`/api/v1/sales/${id}/receipt?format=${format}`)
  return (
    <>
      <DocLanguageToggle path={`/api/v1/sales/${id}/receipt`} />
      <BottomBar>
        <Button
          type="button"
          full
          autoFocus={isNew}
          data-default-button={isNew || undefined}
          text="sale.printThermal"
          icon={<Printer size={20} />}
          onClick={() => print('thermal')}
        />
      </BottomBar>
      <Button
        type="button"
        full
        variant="secondary"
        size="md"
        text="sale.printA4"
        icon={<FileText size={20} />}
        onClick={() => print('a4')}
      />
      <ErrorNote error={printing.error} />
      {children}
      <SharePdfPanel
        path={`/api/v1/sales/${id}/receipt?format=a4`}
        name={`invoice-${no}`}
        title={no}
        picker={false}
      />
    </>
  )
}
