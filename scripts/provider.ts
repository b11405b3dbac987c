/** `npm run provider`: makes an account for the control room, or gives an existing one a new password. */
import { createInterface } from 'node:readline'
import { Writable } from 'node:stream'
import { z } from 'zod'
import { password, phone, text } from '../contract/fields.ts'
import { openDatabase } from '../server/core/database/open-database.ts'
import { readEnvironment, StartRefusal, tellFailure } from '../server/core/environment.ts'
import { Refusal } from '../server/core/http/refusal.ts'
import { saveProvider } from '../server/users/providers.ts'
import { hashSecret } from '../server/users/secrets.ts'

let hidden = false
const screen = new Writable({
  write(chunk, _, done) {
    if (!hidden) process.stdout.write(chunk)
    done()
  },
})
const keyboard = createInterface({ input: process.stdin, output: screen, terminal: process.stdin.isTTY })
const lines = keyboard[Symbol.asyncIterator]()

/** Asks until the answer fits. */
async function ask(question: string, schema: z.ZodType<string>, hint: string): Promise<string> {
  for (;;) {
    process.stdout.write(question)
    const line = await lines.next()
    if (hidden) process.stdout.write('\n')
    if (line.done) throw new StartRefusal('\nStopped. Nothing was saved.')
    const answer = schema.safeParse(line.value)
    if (answer.success) return answer.data
    console.log(hint)
  }
}

async function askPassword() {
  hidden = true
  for (;;) {
    const first = await ask('Password: ', password, 'At least 6 characters.')
    const second = await ask('Password again: ', password, 'At least 6 characters.')
    if (first === second) return first
    console.log('The two are not the same.')
  }
}

async function start() {
  const database = await openDatabase(readEnvironment(process.env))
  try {
    const name = await ask('Name: ', text(120, 2), 'At least 2 characters.')
    const number = await ask(
      'Mobile number: ',
      z.string().trim().pipe(phone),
      'Write it like 03001234567 or +447700900123.',
    )
    const password_hash = await hashSecret(await askPassword())
    await database.transaction((tx) => saveProvider(tx, { name, phone: number, password_hash }))
    console.log(`${name} can now log in with ${number} and open /control.`)
  } finally {
    await database.close()
  }
}

start()
  .catch((error) => {
    console.error(error instanceof Refusal ? error.message : tellFailure(error))
    process.exitCode = 1
  })
  .finally(() => keyboard.close())
