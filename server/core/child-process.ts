import { fork } from 'node:child_process'

/** Thrown if the child process takes too much memory or time. */
export class ChildLimitExceeded extends Error {}

/**
 * Runs a script in a child process and returns its result. A file that a user has uploaded can take all memory: in a thread, that
 * would end the whole server.
 *
 * The script must be plain JavaScript, because the child process doesn't load TypeScript. It passes its result to `answer`
 * (`child-process.mjs`).
 */
export function runInChildProcess<Answer>(
  script: URL,
  given: object,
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
  let answer: { is: Answer } | undefined
  let lastWords = ''
  child.stderr?.on('data', (text) => {
    lastWords = `${lastWords}${text}`.slice(0, 5000)
  })
  return new Promise((resolve, reject) => {
    child.on('message', (message) => {
      answer = message as { is: Answer }
      child.kill('SIGKILL')
    })
    // Keep both listeners until the end: an `error` event without a listener would end the server.
    child.on('error', reject)
    // `close` comes when the child's memory is free. Only then may the next child start.
    child.on('close', (code) => {
      if (answer) return resolve(answer.is)
      // Exit code 1 means an error in the script itself. With any other code, the process has exceeded its limits.
      reject(code === 1 ? new Error(`${script.pathname}: ${lastWords}`) : new ChildLimitExceeded())
    })
    // Ignore an error while sending: if the process has already ended, the listeners above report that.
    child.send(given, () => {})
  })
}
