// A phone that changes its network loses the files that were on their way. Without them the page would stay empty for good.
addEventListener(
  'error',
  ({ target }) => {
    const isStarting = document.readyState !== 'complete'
    if (isStarting && target.matches?.('script, [rel="stylesheet"]'))
      setTimeout(() => location.reload(), 2_000)
  },
  true,
)
