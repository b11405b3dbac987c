import '../client/foundation/look/theme.css'
import { QueryClientProvider } from '@tanstack/react-query'
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { queryCache } from '../client/foundation/connection/queryCache.ts'
import { ImeiField, SearchBox } from '../client/foundation/kit/index.ts'
import { translator } from '../client/foundation/text/translator.ts'

/** The fields that read codes, without a shop around them. */
function ScanPage() {
  const [search, setSearch] = useState('')
  const [imei1, setImei1] = useState('')
  const [imei2, setImei2] = useState('')
  return (
    <div className="mx-auto flex max-w-md flex-col gap-4 p-4">
      <SearchBox value={search} onChange={setSearch} placeholder="common.search" scan />
      <ImeiField label={{ en: 'First' }} value={imei1} onChange={setImei1} exclude={imei2} />
      <ImeiField label={{ en: 'Second' }} value={imei2} onChange={setImei2} exclude={imei1} />
    </div>
  )
}

translator.announce()
createRoot(document.getElementById('root')!).render(
  <QueryClientProvider client={queryCache}>
    <ScanPage />
  </QueryClientProvider>,
)
