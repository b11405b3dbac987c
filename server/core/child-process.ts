import { fork } from 'node:child_process'

/** It used up its memory or its time. */
export class ChildLimitExceeded extends Error {}

/**
 * Runs a script in a process of its own and gives back its answer. Whatever a file may do to its reader, the shops go on
 * selling: a thread that runs out of memory would take the server with it. The script is plain JavaScript, because Node 20
 * loads nothing else there, and hands its work to `answer` (child-process.mjs).
 */
export function runInChildProcess<Answer>(
  script: URL,
  given: object,
  { megabytes, seconds }: { megabytes: number; seconds: number },
): Promise<Answer> {
  const child = fork(script, [], {
    // It inherits neither the server's secrets nor its ways to load a file.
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
    // Both stay to the end: an error that nobody hears ends the server.
    child.on('error', reject)
    // Only now, when its memory is free for the next one.
    child.on('close', (code) => {
      if (answer) return resolve(answer.is)
      // What fails in the script itself ends it with 1.
      reject(code === 1 ? new Error(`${script.pathname}: ${lastWords}`) : new ChildLimitExceeded())
    })
    // A child that is gone already has said so above.
    child.send(given, () => {})
  })
}
