import type { Api } from './api.ts'

/** Writes after which the client doesn't announce "saved". After those in `deletions`, it announces "deleted" instead. */
export const writesWithoutSavedNotice = {
  /**
   * Writes that change no record, such as previews. Uploading a file is one of them, because the file belongs to no record yet.
   */
  readOnly: [
    'POST /ai/read-photo',
    'POST /auth/link',
    'POST /barcodes/count',
    'POST /bulk/preview/:kind',
    'POST /devices/reclassify/preview',
    'POST /fbr/test',
    'POST /files',
    'POST /labels/price-code/preview',
    'POST /returns/:id/replace/preview',
    'POST /returns/purchase/preview',
    'POST /returns/sale/preview',
  ],
  /** The screens that send these writes show the result themselves, instead of "saved". */
  unannounced: [
    'POST /admin/shops/:id/enter',
    'POST /ai/chat',
    'POST /auth/otp/send',
    'POST /auth/passkey/register-options',
    'POST /bulk/import/:kind',
    'POST /fbr/send-pending',
    'POST /fbr/submissions/:id/send',
    'POST /installments/:id/remind',
    'POST /notifications/daily-report',
    'POST /notifications/reminders',
    'POST /payments/lending/:party_id/remind',
    'POST /shops/current/clock',
  ],
  deletions: [
    'POST /accessories/:id/movements/:movement_id/undo',
    'POST /admin/shops/:id/delete',
    'POST /bulk/imports/:id/undo',
    'POST /devices/:id/cancel-opening',
    'POST /exchanges/:id/void',
    'POST /expenses/:id/void',
    'POST /ledger/groups/:id/reverse',
    'POST /ledger/opening-balances/:id/undo',
    'POST /payments/:id/void',
    'POST /purchases/:id/void',
    'POST /returns/:id/void',
    'POST /sales/:id/void',
    'POST /transfers/:id/undo',
  ],
} satisfies Record<string, (keyof Api)[]>
