import { FileText, Printer } from 'lucide-react'
import { DocLanguageToggle, SharePdfPanel, usePrinting } from '../../foundation/documents/index.ts'
import { BottomBar, Button, ErrorNote } from '../../foundation/kit/index.ts'

/** Prints a sale's bill for the customer: on a roll, on A4, or as a PDF. */
export function PrintBill({ id, no, autoFocus }: { id: string; no: string; autoFocus?: boolean }) {
  const printing = usePrinting()
  const print = (format: 'thermal' | 'a4') => printing.start(`/api/v1/sales/${id}/receipt?format=${format}`)
  const receiptButton = (
    <Button
      type="button"
      full
      autoFocus={autoFocus}
      data-default-button={autoFocus}
      text="sale.printThermal"
      icon={<Printer size={20} />}
      onClick={() => print('thermal')}
    />
  )
  return (
    <>
      <DocLanguageToggle path={`/api/v1/sales/${id}/receipt`} />
      {/*
       * Right after a sale, the bar at the bottom already contains the button for the next sale. So show the print button above the
       * bar.
       */}
      {autoFocus ? receiptButton : <BottomBar>{receiptButton}</BottomBar>}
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
