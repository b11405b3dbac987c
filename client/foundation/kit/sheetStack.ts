interface Sheet {
  layer: HTMLElement
  close: () => void
}

const sheets: Sheet[] = []
let page: Element[] = []

/** While a sheet is open, the page's own keys rest. */
export const isSheetOpen = () => sheets.length > 0

const closeTopmost = () => sheets.at(-1)?.close()

function heedEscape(event: KeyboardEvent) {
  if (event.key !== 'Escape' || event.isComposing) return
  // Dealt with: it must not count as a "back" as well.
  event.preventDefault()
  closeTopmost()
}

let back: CloseWatcher | undefined

/** Android's "back" closes the topmost sheet, instead of leaving the page with all that was filled in. */
function heedBack() {
  if (!sheets.length) {
    back?.destroy()
    back = undefined
  } else if (!back && 'CloseWatcher' in window) {
    back = new CloseWatcher()
    back.onclose = () => {
      back = undefined
      closeTopmost()
      heedBack()
    }
  }
}

// What lies under the topmost sheet can be neither tapped nor reached with Tab.
function settle() {
  for (const element of page) element.toggleAttribute('inert', sheets.length > 0)
  for (const sheet of sheets) sheet.layer.toggleAttribute('inert', sheet !== sheets.at(-1))
}

// The page stands still behind a sheet, and keeps the room of its scroll bar so that nothing shifts.
function holdPage(hold: boolean) {
  const { style, clientWidth } = document.documentElement
  style.scrollbarGutter = hold && window.innerWidth > clientWidth ? 'stable' : ''
  style.overflow = hold ? 'hidden' : ''
}

/** Puts a sheet on top of everything until the returned function is called. */
export function stackSheet(sheet: Sheet) {
  if (!sheets.length) {
    page = [...document.body.children].filter(
      (element) => element !== sheet.layer && !element.hasAttribute('inert'),
    )
    window.addEventListener('keydown', heedEscape)
    holdPage(true)
  }
  sheets.push(sheet)
  settle()
  heedBack()
  return () => {
    sheets.splice(sheets.indexOf(sheet), 1)
    settle()
    heedBack()
    if (sheets.length) return
    window.removeEventListener('keydown', heedEscape)
    holdPage(false)
  }
}
