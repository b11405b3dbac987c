import { once } from 'node:events'
import { Worker } from 'node:worker_threads'

/**
 * Runs a script in a thread of its own and answers its first message: the tills must not wait for it. The script is plain
 * JavaScript, because Node 20 loads nothing else there.
 */
export async function runInThread<Answer>(
  script: URL,
  workerData: object,
  { megabytes = 768, seconds }: { megabytes?: number; seconds?: number } = {},
): Promise<Answer> {
  const worker = new Worker(script, {
    execArgv: [],
    workerData,
    resourceLimits: { maxOldGenerationSizeMb: megabytes },
  })
  try {
    const [answer] = await once(
      worker,
      'message',
      seconds ? { signal: AbortSignal.timeout(seconds * 1000) } : {},
    )
    return answer
  } finally {
    // Its memory is free before the next one has its turn.
    await worker.terminate()
  }
}

/** Whether it failed because it used up its memory or its time. */
export const ranOut = (error: unknown) =>
  ['ERR_WORKER_OUT_OF_MEMORY', 'ABORT_ERR'].includes((error as { code?: string }).code ?? '')
