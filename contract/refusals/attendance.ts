export const attendanceRefusals = {
  already_checked_in: {
    status: 409,
    en: 'You have already checked in today.',
    ur: 'آج آپ کی حاضری لگ چکی ہے۔',
  },
  not_checked_in: { status: 409, en: 'Check in first.', ur: 'پہلے حاضری لگائیں۔' },
  already_checked_out: {
    status: 409,
    en: 'You have already checked out today.',
    ur: 'آج آپ چھٹی لگا چکے ہیں۔',
  },
} as const
