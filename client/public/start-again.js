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

function sayTooOld() {
  document.getElementById('too-old').hidden = false
}

addEventListener('load', () => {
  // Without layers in its styles (Chrome 99, Safari 15.4, Firefox 97) nothing stands in its place.
  if (!('CSSLayerBlockRule' in window)) return sayTooOld()
  // All scripts have run by now. One that this browser can't read has drawn nothing.
  setTimeout(() => {
    if (!document.getElementById('root').firstChild) sayTooOld()
  }, 3000)
})
