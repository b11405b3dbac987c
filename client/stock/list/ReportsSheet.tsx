/*
 * Offers the present stock list as files: a plain export, and two price lists in a second sheet.
 * One `path` runs through all the components, and each step only adds parameters to it, so every
 * file keeps the list's filters and order.
 */
import { Tags } from 'lucide-react'
import { useState } from 'react'
import type { FilePath } from '../../../contract/paths.ts'
import { ExportButtons, withQuery } from '../../foundation/documents/index.ts'
import { BottomSheet, Card, SquareButton, Text } from '../../foundation/kit/index.ts'
import { PrintButtons } from './PrintButtons.tsx'

/** `path`: the URL that exports the list with its present filters and order. */
export const ReportsSheet = ({ path, onClose }: { path: FilePath; onClose: () => void }) => (
  <BottomSheet open onClose={onClose} title="sfx.reports">
    <Text text="sfx.reportsHint" tone="muted" />
    <div className="mt-4 flex gap-2">
      <ExportButtons path={path} name="stock" />
      <PriceListsButton path={path} />
    </div>
  </BottomSheet>
)

/**
 * Keeps its own open state, so closing the price lists leads back to the reports sheet, which
 * stays open beneath.
 */
function PriceListsButton({ path }: { path: FilePath }) {
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <SquareButton icon={<Tags size={20} />} text="plist.button" onClick={() => setOpen(true)} />
      <BottomSheet open={isOpen} onClose={() => setOpen(false)} title="plist.title">
        <div className="space-y-3">
          <Text text="plist.intro" tone="muted" />
          <PriceListBlock path={path} audience="staff" name="stock-prices" />
          <PriceListBlock path={path} audience="customer" name="phones-for-sale" />
        </div>
      </BottomSheet>
    </>
  )
}

/**
 * `audience` sets both the texts and the content: `staff` takes the title `plist.staff` and adds
 * `copy=staff` to the path. Another audience would need its own texts and a hint, since everything
 * but `staff` gets the customer hint.
 */
const PriceListBlock = ({
  path,
  audience,
  name,
}: {
  path: FilePath
  audience: 'staff' | 'customer'
  name: string
}) => (
  <Card
    title={`plist.${audience}`}
    help={`plist.${audience}`}
    hint={audience === 'staff' ? 'plist.staffHint' : 'plist.customerHint'}
    testid={`plist-${audience}`}
  >
    <PrintButtons path={withQuery(path, `copy=${audience}`)} fileName={name} />
  </Card>
)
