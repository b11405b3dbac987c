/* The printers that a shop connects. Don't import schemas here, so that screens don't have to load the schema library. */

export const printerKinds = ['sticker', 'receipt', 'a4'] as const
export type PrinterKind = (typeof printerKinds)[number]

/** Sticker sizes in millimetres, width by height. */
export const rollSizes = ['60x40', '50x30', '40x30', '38x25', '58x40', '70x40'] as const
export type RollSize = (typeof rollSizes)[number]
