/**
 * `npm run login-number`: changes the phone number with which an owner logs in. If he gives up a number, its next user could
 * otherwise open his shop with a one-time code.
 */
import { z } from 'zod'
import {
  changeOwnerSignInNumber,
  listShopsWithNumber,
  replaceNumberInShopSettings,
} from '../server/users/login-number.ts'
import { prompt, promptPhone, runOnDatabase } from './prompts.ts'

await runOnDatabase(async (database) => {
  const previousNumber = await promptPhone('The number with which the owner logs in now: ')
  const newNumber = await promptPhone('His new number: ')
  const shops = await database.transaction((tx) => listShopsWithNumber(tx, previousNumber))
  const shopNames = shops.map(({ name }) => name).join(', ')
  const shouldUpdateSettings =
    shopNames &&
    (await prompt(
      `${previousNumber} stands in the settings of ${shopNames}, too: their messages to him go there, or their papers name it. Put ${newNumber} in its place? (yes or no) `,
      z
        .string()
        .trim()
        .toLowerCase()
        .pipe(z.enum(['yes', 'no'])),
      'Write yes or no.',
    )) === 'yes'
  const { name } = await database.transaction(async (tx) => {
    const owner = await changeOwnerSignInNumber(tx, previousNumber, newNumber)
    if (shouldUpdateSettings) await replaceNumberInShopSettings(tx, owner.business, previousNumber, newNumber)
    return owner
  })
  console.log(`${name} now logs in with ${newNumber} and his old password. He is logged out everywhere.`)
  if (shopNames && !shouldUpdateSettings)
    console.log(`The settings of ${shopNames} still hold ${previousNumber}, until he changes them.`)
})
