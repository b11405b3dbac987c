import { LockKeyhole } from 'lucide-react'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { LoadState, PageHeader, Text } from '../../foundation/kit/index.ts'
import { CredentialList } from './CredentialList.tsx'

/** When passwords and PINs were set, and by whom: the owner sees the whole shop's, everybody else his own. */
export function CredentialHistoryPage() {
  const { data, error, refetch } = useShopQuery(['cred-history'], '/api/v1/credentials/history')
  return (
    <>
      <PageHeader title="cred.history" help="cred.history" />
      <div className="space-y-4">
        <div className="flex gap-3 rounded-card bg-emerald-tint p-4 text-emerald-deep">
          <LockKeyhole size={20} className="shrink-0" />
          <Text text="cred.safe" tone="inherit" />
        </div>
        {data ? <CredentialList rows={data} /> : <LoadState error={error} retry={refetch} />}
      </div>
    </>
  )
}
