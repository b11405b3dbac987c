import { useEffect, useState } from 'react'
import { fileBlobUrl } from './files.ts'

/** Returns a URL for displaying a stored picture, or undefined while it is loading or if it can't be loaded. */
export function useStoredPicture(path: string | null | undefined): string | undefined {
  const [loadedPicture, setLoadedPicture] = useState<{ path: string; url: string }>()
  useEffect(() => {
    if (!path) return
    let isCurrent = true
    const pendingUrl = fileBlobUrl(path).catch(() => undefined)
    pendingUrl.then((url) => url && isCurrent && setLoadedPicture({ path, url }))
    return () => {
      isCurrent = false
      pendingUrl.then((url) => url && URL.revokeObjectURL(url))
    }
  }, [path])
  return loadedPicture?.path === path ? loadedPicture?.url : undefined
}
