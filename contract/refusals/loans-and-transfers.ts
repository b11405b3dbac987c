/** Refusals for goods that leave the shop without a sale: on amanat, or to a branch. */
export const loanAndTransferRefusals = {
  loan_over: {
    status: 409,
    en: '{{unit}} is no longer out on amanat.',
    ur: '{{unit}} اب امانت پر نہیں ہے۔',
  },
  no_such_branch: {
    status: 404,
    en: 'Choose another branch in which you work.',
    ur: 'کوئی دوسری برانچ چنیں جس میں آپ کام کرتے ہوں۔',
  },
  not_in_its_branch: {
    status: 403,
    en: 'Only an owner or manager who also works in {{branch}} can send this transfer back.',
    ur: 'یہ ٹرانسفر صرف وہ مالک یا منیجر واپس کر سکتا ہے جو {{branch}} میں بھی کام کرتا ہو۔',
  },
  nothing_to_send: {
    status: 422,
    en: 'Add at least one phone or item.',
    ur: 'کم از کم ایک موبائل یا آئٹم شامل کریں۔',
  },
  already_in_branch: {
    status: 409,
    en: '{{branch}} has {{unit}} on its own list already. There it is {{state}}.',
    ur: '{{branch}} کی اپنی فہرست میں {{unit}} پہلے سے ہے۔ وہاں یہ {{state_ur}}۔',
  },
  transfer_undone: {
    status: 409,
    en: '{{no}} was already sent back.',
    ur: '{{no}} پہلے ہی واپس ہو چکا ہے۔',
  },
  moved_on_in_branch: {
    status: 409,
    en: '{{what}} was sold or moved on since. Undo that first, then the transfer can be sent back.',
    ur: '{{what}} اس کے بعد بک چکا ہے یا آگے جا چکا ہے۔ پہلے وہ واپس کریں، پھر ٹرانسفر واپس ہو سکتا ہے۔',
  },
  sent_to_branch: {
    status: 409,
    en: '{{unit}} was sent to {{branch}} and is in stock there. Send it back from there. If {{branch}} has sold it, enter that sale first.',
    ur: '{{unit}} {{branch}} بھیجا گیا تھا اور وہاں اسٹاک میں ہے۔ اسے وہاں سے واپس بھیجیں۔ اگر {{branch}} نے بیچ دیا ہے تو پہلے وہ بل لکھیں۔',
  },
  stands_in_branch: {
    status: 409,
    en: '{{unit}} is in the stock of {{branch}} now, so it cannot come back here.',
    ur: '{{unit}} اب {{branch}} کے اسٹاک میں ہے، اس لیے یہاں واپس نہیں آ سکتا۔',
  },
  sold_by_branch: {
    status: 409,
    en: '{{branch}} has bought {{unit}} since and sold it again, so it cannot come back here.',
    ur: '{{branch}} نے اس کے بعد {{unit}} خرید کر دوبارہ بیچ دیا ہے، اس لیے یہ یہاں واپس نہیں آ سکتا۔',
  },
} as const
