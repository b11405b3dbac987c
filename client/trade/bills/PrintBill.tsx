import { FileText, Printer } from 'lucide-react'
import type { ReactNode } from 'react'
import { DocLanguageToggle, SharePdfPanel, usePrinting } from '../../foundation/documents/index.ts'
import { BottomBar, Button, ErrorNote } from '../../foundation/kit/index.ts'

interface Props {
  id: string
  no: string
  /** Right after a sale: the button for the next one. It is next to the print button, which then has the focus. */
  nextBillButton?: ReactNode
}

/** Prints a sale's bill for the customer: on a roll, on A4, or as a PDF. */
export function PrintBill({ id, no, nextBillButton }: Props) {
  const printing = usePrinting()
  const print = (format: 'thermal' | 'a4') => printing.start(`/api/v1/sales/${id}/receipt?format=${format}`)
  const isNewBill = nextBillButton !== undefined
  return (
    <>
      <DocLanguageToggle path={`/api/v1/sales/${id}/receipt`} />
      <BottomBar>
        {nextBillButton}
        <Button
          type="button"
          full
          autoFocus={isNewBill}
          data-default-button={isNewBill || undefined}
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
      <SharePdfPanel
        path={`/api/v1/sales/${id}/receipt?format=a4`}
        name={`invoice-${no}`}
        title={no}
        picker={false}
      />
    </>
  )
}
