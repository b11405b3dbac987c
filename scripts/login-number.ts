/** `npm run login-number`: an owner has a new SIM, and whoever gets the old number must not get into his shop by a code. */
import { changeOwnersNumber } from '../server/users/login-number.ts'
import { askNumber, atTheServer } from './questions.ts'

await atTheServer(async (database) => {
  const from = await askNumber('The number with which the owner logs in now: ')
  const to = await askNumber('His new number: ')
  const { name } = await database.transaction((tx) => changeOwnersNumber(tx, from, to))
  console.log(`${name} now logs in with ${to} and his old password. He is logged out everywhere.`)
})
