/** `npm run login-number`: an owner has a new SIM, and whoever gets the old number must not get into his shop by a code. */
import { z } from 'zod'
import { changeOwnersNumber, listShopsWritingTo, moveOwnersMessages } from '../server/users/login-number.ts'
import { ask, askNumber, atTheServer } from './questions.ts'

await atTheServer(async (database) => {
  const from = await askNumber('The number with which the owner logs in now: ')
  const to = await askNumber('His new number: ')
  const shops = await database.transaction((tx) => listShopsWritingTo(tx, from))
  const names = shops.map(({ name }) => name).join(', ')
  const isMoved =
    names &&
    (await ask(
      `The messages to him from ${names}, about sales and the day's report, go to ${from}. Shall they go to ${to}? (yes or no) `,
      z
        .string()
        .trim()
        .toLowerCase()
        .pipe(z.enum(['yes', 'no'])),
      'Write yes or no.',
    )) === 'yes'
  const { name } = await database.transaction(async (tx) => {
    const owner = await changeOwnersNumber(tx, from, to)
    if (isMoved) await moveOwnersMessages(tx, owner.business, from, to)
    return owner
  })
  console.log(`${name} now logs in with ${to} and his old password. He is logged out everywhere.`)
  if (names && !isMoved)
    console.log(`The messages to him still go to ${from}, until he changes that in his settings.`)
})
