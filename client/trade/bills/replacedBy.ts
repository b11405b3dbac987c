/** What an edited bill says of itself: the number of the one that took its place. */
export const replacedBy = (no: string) => ({
  en: `Edited, replaced by ${no}`,
  roman: `Edit hua, is ki jagah ${no}`,
  ur: `ترمیم ہوئی، اس کی جگہ ${no}`,
})
