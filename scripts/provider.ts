/** `npm run provider`: creates an account for the control room, or sets a new password for an existing one. */
import { password, text } from '../contract/fields.ts'
import { saveProvider } from '../server/users/providers.ts'
import { hashCredential } from '../server/users/secrets.ts'
import { hideInput, prompt, promptPhone, runOnDatabase } from './prompts.ts'

async function askPassword() {
  // Input stays hidden for the rest of the command, so questions with a visible answer must come
  // before this one.
  hideInput()
  for (;;) {
    const first = await prompt('Password: ', password, 'At least 6 characters.')
    const second = await prompt('Password again: ', password, 'At least 6 characters.')
    // If the two differ, both are asked again, because the mistake may be in either.
    if (first === second) return first
    console.log('The two are not the same.')
  }
}

await runOnDatabase(async (database) => {
  const name = await prompt('Name: ', text(120, 2), 'At least 2 characters.')
  const phone = await promptPhone('Mobile number: ')
  const password_hash = await hashCredential(await askPassword())
  // The transaction starts after the last answer and the hashing, so it isn't held open while
  // someone types.
  await database.transaction((tx) => saveProvider(tx, { name, phone, password_hash }))
  console.log(`${name} can now log in with ${phone} and open /control.`)
})
