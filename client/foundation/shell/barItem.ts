/** Classes for a button of the top bar: an icon above its caption. */
export const topBarItemClass =
  'flex min-h-12 wide:min-h-14 min-w-0 @bar:min-w-13 flex-col items-center justify-center gap-0.5 rounded-control px-1 transition-colors hover:bg-ground active:bg-emerald-tint'
