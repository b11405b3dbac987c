/* Where a word's amount differs between two screens, these lead from one to the other. */

/** From what was billed to what was sold. */
export const cameBackOfBilled = {
  en: '{{billed}} billed, {{n}} of it came back',
  roman: '{{billed}} ke bill, us mein se {{n}} ka maal wapas aaya',
  ur: '{{billed}} کے بل، اس میں سے {{n}} کا مال واپس آیا',
}

/** The same of purchases. */
export const wentBackOfBilled = {
  en: '{{billed}} billed, {{n}} of it went back',
  roman: '{{billed}} ke bill, us mein se {{n}} ka maal wapas gaya',
  ur: '{{billed}} کے بل، اس میں سے {{n}} کا مال واپس گیا',
}

/** From what was settled with the bills to the money in it. */
export const exchangedOfIt = {
  en: '{{n}} of it paid with exchanged goods',
  roman: 'is mein {{n}} ka maal exchange mein aaya',
  ur: 'اس میں {{n}} کا مال ایکسچینج میں آیا',
}

/** From what was paid with purchases to the money paid for stock: the rest stands among refunds to customers. */
export const toExchangersOfIt = {
  en: '{{n}} of it paid to customers in exchanges',
  roman: 'is mein {{n}} exchange par gahakon ko diye',
  ur: 'اس میں {{n}} ایکسچینج پر گاہکوں کو دیے',
}

/** Of what customers paid: net sales, in the audit and in profit and loss, are without it. */
export const ofItTax = { en: '{{n}} of it tax', roman: 'is mein tax {{n}}', ur: 'اس میں ٹیکس {{n}}' }
