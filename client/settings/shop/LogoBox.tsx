import { useMutation } from '@tanstack/react-query'
import { Image } from 'lucide-react'
import { useRef } from 'react'
import { sendFile } from '../../foundation/connection/files.ts'
import { sendUntypedRequest } from '../../foundation/connection/requests.ts'
import { useStoredPicture } from '../../foundation/connection/storedPicture.ts'
import { Button, ErrorNote, InlineButton, Text, WithHelp } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { waitForShopRefresh } from './cardForm.ts'

const logoApiPath = '/api/v1/shops/current/logo'

/** The shop's logo. A new picture is saved as soon as the user has chosen it. */
export function LogoBox({ path }: { path: string | null }) {
  const { pick } = useUiLanguage()
  const fileInput = useRef<HTMLInputElement>(null)
  const picture = useStoredPicture(path)
  const saveLogo = useMutation({
    mutationFn: (file: File | null) => (file ? uploadLogo(file) : sendUntypedRequest('DELETE', logoApiPath)),
    onSuccess: waitForShopRefresh,
  })
  return (
    <div className="space-y-2">
      <div className="flex items-center gap-4">
        {/* The box is white in the dark theme, too, because the logo is printed on white paper. */}
        <div
          data-testid="logo-box"
          className={`grid size-24 shrink-0 place-items-center overflow-hidden rounded-control border border-line ${picture ? 'bg-white' : 'bg-ground text-muted'}`}
        >
          {picture ? (
            <img
              data-testid="logo-img"
              src={picture}
              alt={pick('biz.print.logo')}
              className="size-22 object-contain"
            />
          ) : (
            <Image size={32} />
          )}
        </div>
        <div className="flex min-w-0 flex-col items-start">
          <Button
            type="button"
            variant="secondary"
            size="md"
            text={path ? 'biz.changeLogo' : 'biz.uploadLogo'}
            loading={saveLogo.isPending}
            onClick={() => fileInput.current!.click()}
          />
          {path && (
            <InlineButton
              text="biz.removeLogo"
              tone="text-payable"
              disabled={saveLogo.isPending}
              onClick={() => saveLogo.mutate(null)}
            />
          )}
        </div>
        <input
          ref={fileInput}
          hidden
          type="file"
          accept="image/png,image/jpeg,image/webp"
          data-testid="logo-input"
          onChange={({ target }) => {
            const file = target.files?.[0]
            // Reset the field. Otherwise choosing the same file again would not trigger a change event.
            target.value = ''
            if (file) saveLogo.mutate(file)
          }}
        />
      </div>
      <WithHelp help="biz.logo">
        <Text text="biz.logoHint" size="sm" tone="muted" />
      </WithHelp>
      <ErrorNote error={saveLogo.error} />
    </div>
  )
}

async function uploadLogo(file: File) {
  // If the browser can't read the picture, send it unchanged. The server's answer then says what is wrong with it.
  const logo = await resizeLogo(file).catch(() => null)
  await sendFile(logoApiPath, logo ?? file, 'logo.png')
}

/** The maximum width and height of the saved logo, in pixels. */
const maxLogoSide = 512

/** Makes the picture smaller, because every bill contains it. */
async function resizeLogo(file: File): Promise<Blob | null> {
  const bitmap = await createImageBitmap(file)
  const scale = Math.min(1, maxLogoSide / Math.max(bitmap.width, bitmap.height))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(bitmap.width * scale))
  canvas.height = Math.max(1, Math.round(bitmap.height * scale))
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'high'
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
  bitmap.close()
  return new Promise((resolve) => canvas.toBlob(resolve, 'image/png'))
}
