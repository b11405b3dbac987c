import { useEffect, useState } from 'react'
import { fileBlobUrl } from './files.ts'

/** Returns a URL for displaying a stored picture, or undefined while it is loading or if it can't be loaded. */
export function useStoredPicture(path: string | null | undefined): string | undefined {
  const [shown, setShown] = useState<{ path: string; url: string }>()
  useEffect(() => {
    if (!path) return
    let isWanted = true
    const fetched = fileBlobUrl(path).catch(() => undefined)
    fetched.then((url) => url && isWanted && setShown({ path, url }))
    return () => {
      isWanted = false
      fetched.then((url) => url && URL.revokeObjectURL(url))
    }
  }, [path])
  return shown?.path === path ? shown?.url : undefined
}
