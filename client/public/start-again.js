// Written for any browser, also those that can't read the app's own scripts.

addEventListener(
  'error',
  (event) => {
    if (document.readyState === 'complete') return
    var file = event.target
    // A script that this browser can't read.
    if (file === window) return showTooOld()
    // A phone that changes its network loses the files that were on their way. Without these the page would stay empty for
    // good; all others are asked for again by whoever needs them.
    var isNeeded = file.tagName === 'SCRIPT' || file.rel === 'stylesheet'
    if (isNeeded)
      setTimeout(() => {
        location.reload()
      }, 2000)
  },
  true,
)

// Without layers in its styles (Chrome 99, Safari 15.4, Firefox 97) nothing stands in its place.
if (!('CSSLayerBlockRule' in window))
  addEventListener('load', () => {
    document.getElementById('too-old').hidden = false
  })

function showTooOld() {
  // Another script may have failed, and the first screen still come: it must not stay under the note.
  var watch = setInterval(() => {
    var note = document.getElementById('too-old')
    // The page is still being read.
    if (!note) return
    note.hidden = Boolean(document.getElementById('root').firstChild)
    if (note.hidden) clearInterval(watch)
  }, 1000)
}
