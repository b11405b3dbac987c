// Written for any browser, also those that can't read the app's own scripts.

// A phone that changes its network loses the files that were on their way. Without them the page would stay empty for good.
addEventListener(
  'error',
  (event) => {
    var file = event.target.tagName
    var isStarting = document.readyState !== 'complete'
    if (isStarting && (file === 'SCRIPT' || file === 'LINK'))
      setTimeout(() => {
        location.reload()
      }, 2000)
  },
  true,
)

addEventListener('load', () => {
  var note = document.getElementById('too-old')
  // Without layers in its styles (Chrome 99, Safari 15.4, Firefox 97) nothing stands in its place.
  if (!('CSSLayerBlockRule' in window)) {
    note.hidden = false
    return
  }
  // All scripts have run by now. One that this browser can't read has drawn nothing. On a busy phone the first screen may
  // still come, and must not stay under the note.
  var watch = setInterval(() => {
    note.hidden = Boolean(document.getElementById('root').firstChild)
    if (note.hidden) clearInterval(watch)
  }, 3000)
})
