/**
 * `npm run login-number`: changes the phone number with which an owner logs in. If he gives up a number, its next user could
 * otherwise open his shop with a one-time code.
 */
import { z } from 'zod'
import { changeOwnersNumber, changeShopsNumber, listShopsWithNumber } from '../server/users/login-number.ts'
import { prompt, promptPhone, runOnDatabase } from './prompts.ts'

await runOnDatabase(async (database) => {
  const from = await promptPhone('The number with which the owner logs in now: ')
  const to = await promptPhone('His new number: ')
  const shops = await database.transaction((tx) => listShopsWithNumber(tx, from))
  const names = shops.map(({ name }) => name).join(', ')
  const isChanged =
    names &&
    (await prompt(
      `${from} stands in the settings of ${names}, too: their messages to him go there, or their papers name it. Put ${to} in its place? (yes or no) `,
      z
        .string()
        .trim()
        .toLowerCase()
        .pipe(z.enum(['yes', 'no'])),
      'Write yes or no.',
    )) === 'yes'
  const { name } = await database.transaction(async (tx) => {
    const owner = await changeOwnersNumber(tx, from, to)
    if (isChanged) await changeShopsNumber(tx, owner.business, from, to)
    return owner
  })
  console.log(`${name} now logs in with ${to} and his old password. He is logged out everywhere.`)
  if (names && !isChanged) console.log(`The settings of ${names} still hold ${from}, until he changes them.`)
})
