import { createInterface } from 'node:readline'
import { Writable } from 'node:stream'
import { z } from 'zod'
import { phone } from '../contract/fields.ts'
import type { Database } from '../server/core/database/database.ts'
import { openDatabase } from '../server/core/database/open-database.ts'
import { describeStartFailure, readEnvironment, StartRefusal } from '../server/core/environment.ts'
import { Refusal } from '../server/core/http/refusal.ts'

/* Helpers for commands that ask questions in the server's terminal. */

let isInputHidden = false
const terminalOutput = new Writable({
  write(chunk, _, done) {
    if (!isInputHidden) process.stdout.write(chunk)
    done()
  },
})
const terminalInput = createInterface({
  input: process.stdin,
  output: terminalOutput,
  terminal: process.stdin.isTTY,
})
const terminalLines = terminalInput[Symbol.asyncIterator]()

/** Repeats the question until the answer is valid. */
export async function prompt(question: string, schema: z.ZodType<string>, hint: string): Promise<string> {
  for (;;) {
    process.stdout.write(question)
    const line = await terminalLines.next()
    if (isInputHidden) process.stdout.write('\n')
    if (line.done) throw new StartRefusal('\nStopped. Nothing was saved.')
    const answer = schema.safeParse(line.value)
    if (answer.success) return answer.data
    console.log(hint)
  }
}

export const promptPhone = (question: string) =>
  prompt(question, z.string().trim().pipe(phone), 'Write it like 03001234567 or +447700900123.')

/** From now on, the terminal doesn't show what is typed. */
export function hideInput() {
  isInputHidden = true
}

/** Runs a command with the shops' database. If it fails, prints the reason in one sentence. */
export async function runOnDatabase(work: (database: Database) => Promise<void>) {
  try {
    const database = await openDatabase(readEnvironment(process.env))
    await work(database).finally(() => database.close())
  } catch (error) {
    console.error(error instanceof Refusal ? error.message : describeStartFailure(error))
    process.exitCode = 1
  } finally {
    terminalInput.close()
  }
}
