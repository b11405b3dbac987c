import { fork } from 'node:child_process'

/** Thrown if the child process takes too much memory or time. */
export class ChildLimitExceeded extends Error {}

/**
 * Runs a script in a child process and returns its result. If a user's file needs too much memory, only this process ends, not
 * the server.
 *
 * The script must be plain JavaScript, and passes its result to `sendResult` (`child-process.mjs`).
 */
export function runInChildProcess<Answer>(
  script: URL,
  input: object,
  { megabytes, seconds }: { megabytes: number; seconds: number },
): Promise<Answer> {
  const child = fork(script, [], {
    // Don't pass the server's environment: it contains secrets, and options for loading TypeScript.
    env: {},
    execArgv: [`--max-old-space-size=${megabytes}`],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    timeout: seconds * 1000,
    killSignal: 'SIGKILL',
  })
  let resultMessage: { result: Answer } | undefined
  let errorOutput = ''
  child.stderr?.on('data', (text) => {
    errorOutput = `${errorOutput}${text}`.slice(0, 5000)
  })
  return new Promise((resolve, reject) => {
    child.on('message', (message) => {
      resultMessage = message as { result: Answer }
      child.kill('SIGKILL')
    })
    // An `error` event without a listener would end the server.
    child.on('error', reject)
    // The `close` event comes when the child's memory is free.
    child.on('close', (code) => {
      if (resultMessage) return resolve(resultMessage.result)
      // Exit code 1: an error in the script. Any other code: the process was ended, because it exceeded its limits.
      reject(code === 1 ? new Error(`${script.pathname}: ${errorOutput}`) : new ChildLimitExceeded())
    })
    // Ignore an error while sending. It means that the process has ended, which the listeners above report.
    child.send(input, () => {})
  })
}
