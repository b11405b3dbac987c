/* The printers that a shop connects. Screens load this file, so it must not import schemas. */

export const printerKinds = ['sticker', 'receipt', 'a4'] as const
export type PrinterKind = (typeof printerKinds)[number]

/** Sticker sizes in millimetres, width by height. */
export const rollSizes = ['60x40', '50x30', '40x30', '38x25', '58x40', '70x40'] as const
export type RollSize = (typeof rollSizes)[number]
