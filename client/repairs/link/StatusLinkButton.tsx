import { Check, Copy, MessageCircle, Share2 } from 'lucide-react'
import { useState } from 'react'
import type { RepairJob } from '../../../contract/repairs/repairs.ts'
import { copyText } from '../../foundation/clipboard.ts'
import { apiBase } from '../../foundation/connection/apiBase.ts'
import { whatsappLink } from '../../foundation/format/index.ts'
import { Alert, BottomSheet, Button, ButtonLink, Text, WithHelp } from '../../foundation/kit/index.ts'
import { currentTranslator } from '../../foundation/text/translator.ts'

export function StatusLinkButton({ repair }: { repair: RepairJob }) {
  const [isOpen, setOpen] = useState(false)
  if (!repair.status_token) return null
  return (
    <>
      <WithHelp help="rstatus.link">
        <Button
          type="button"
          full
          variant="secondary"
          size="md"
          icon={<Share2 size={18} />}
          text="rstatus.send"
          onClick={() => setOpen(true)}
        />
      </WithHelp>
      {isOpen && <StatusLinkSheet repair={repair} onClose={() => setOpen(false)} />}
    </>
  )
}

function StatusLinkSheet({ repair, onClose }: { repair: RepairJob; onClose: () => void }) {
  const [isCopied, setCopied] = useState<boolean>()
  // Prefer the server's public URL, because a customer's phone can't open an address in the shop's own network.
  const link = `${repair.public_url || apiBase || location.origin}/r/${repair.status_token}`
  const messageValues = { name: repair.party_name ?? '', device: repair.device_desc, no: repair.no, link }
  const message = currentTranslator()('rstatus.message', messageValues).trim()
  return (
    <BottomSheet open onClose={onClose} title="rstatus.send">
      <div className="flex flex-col gap-4">
        <WithHelp help="rstatus.link">
          <Text text="rstatus.sendHint" size="sm" tone="muted" />
        </WithHelp>
        {!repair.public_url && <Text text="rstatus.onlyOnline" size="sm" tone="gold" />}
        <p
          dir="ltr"
          data-testid="status-link"
          className="card number p-3 text-sm break-all whitespace-normal select-all"
        >
          {link}
        </p>
        <ButtonLink
          full
          href={whatsappLink(repair.party_phone, message)}
          icon={<MessageCircle size={20} />}
          text="rstatus.whatsapp"
        />
        {isCopied === false && <Alert text="rstatus.notCopied" />}
        <Button
          type="button"
          full
          variant="secondary"
          icon={isCopied ? <Check size={20} /> : <Copy size={20} />}
          text={isCopied ? 'rstatus.copied' : 'rstatus.copy'}
          onClick={async () => setCopied(await copyText(link))}
        />
      </div>
    </BottomSheet>
  )
}
