import { FileText, Printer } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { SavedSale } from '../../../contract/trade/sales.ts'
import { DocLanguageToggle, SharePdfPanel, usePrinting } from '../../foundation/documents/index.ts'
import { formatMoney, formatNumber } from '../../foundation/format/index.ts'
import { Button, balanceTone, DonePanel, ErrorNote } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

export function SaleDone({ sale, onAnother }: { sale: SavedSale; onAnother: () => void }) {
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  const printing = usePrinting()
  const receipt = (format: 'thermal' | 'a4') => `/api/v1/sales/${sale.id}/receipt?format=${format}` as const
  const balance = sale.party_balance_after
  return (
    <DonePanel
      title="sale.created"
      figure={formatMoney(sale.total)}
      note={
        <>
          <span className="number">{sale.no}</span>
          {balance !== 0 && (
            <span className="block">
              {pick('party.balance')}{' '}
              <b className={`number ${balanceTone(balance)}`}>{formatNumber(balance)}</b>
            </span>
          )}
        </>
      }
    >
      <DocLanguageToggle />
      <ErrorNote error={printing.error} />
      <Button
        type="button"
        full
        autoFocus
        text="sale.printThermal"
        icon={<Printer size={20} />}
        onClick={() => printing.start(receipt('thermal'))}
      />
      <Button
        type="button"
        full
        variant="secondary"
        text="sale.printA4"
        icon={<FileText size={20} />}
        onClick={() => printing.start(receipt('a4'))}
      />
      <SharePdfPanel path={receipt('a4')} name={`invoice-${sale.no}`} title={sale.no} picker={false} />
      <div className="grid grid-cols-2 gap-2">
        <Button type="button" variant="ghost" text="counter.newSale" onClick={onAnother} />
        <Button
          type="button"
          variant="secondary"
          text="sale.viewSale"
          onClick={() => navigate(`/sales/${sale.id}`)}
        />
      </div>
    </DonePanel>
  )
}
