import { LockKeyhole } from 'lucide-react'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { LoadState, Notice, PageHeader, Text } from '../../foundation/kit/index.ts'
import { CredentialList } from './CredentialList.tsx'

/**
 * Lists when passwords and PINs were set, and by whom. The owner sees this for the whole shop, everybody else only for himself.
 */
export function CredentialHistoryPage() {
  const { data, error, refetch } = useShopQuery('/api/v1/credentials/history')
  return (
    <>
      <PageHeader title="cred.history" help="cred.history" />
      <div className="space-y-4">
        <Notice tone="ok" icon={<LockKeyhole size={20} />}>
          <Text text="cred.safe" tone="inherit" />
        </Notice>
        {data ? <CredentialList rows={data} /> : <LoadState error={error} retry={refetch} />}
      </div>
    </>
  )
}
