/** Of the ID check, and of corrections to a saved purchase. */
export const buyingRefusals = {
  flag_needs_owner: {
    status: 403,
    en: '{{unit}} is suspected stolen. Only the owner can take that mark off or let it pass.',
    ur: '{{unit}} پر چوری کا شبہ ہے۔ یہ نشان صرف مالک ہٹا سکتا ہے یا اجازت دے سکتا ہے۔',
  },
} as const
