import { type Database, sql, type Transaction } from '../../core/database/database.ts'
import type { Environment } from '../../core/environment.ts'
import { createQueue } from '../../core/http/export-queue.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, shopStaff } from '../../core/http/requests.ts'
import { answerWithService } from './conversation.ts'
import { readPhoto } from './photos.ts'
import { answerWithoutService } from './plain-answers.ts'
import { createService } from './service.ts'

/**
 * Questions about the shop in plain words. It only reads, and with the asker's own rights. Out of the box it goes by the
 * words of the question; where the provider has set up a service, that chooses the look-ups, and reads photos too.
 */
export const assistant = (environment: Environment) =>
  defineRoutes((on) => {
    const limit = environment.AI_DAILY_LIMIT
    const service = limit > 0 ? createService(environment) : null
    // Questions are answered one after the other, and businesses take turns: many at once would keep all tills waiting.
    const inTurn = createQueue({ places: 1 })
    // A service takes seconds, and no till may wait for it.
    const asking = { who: shopStaff, quiet: true, ownTransactions: true } as const

    on.get('/ai/status', { who: shopStaff }, async (tx, asker) => ({
      configured: limit > 0,
      reads_photos: service !== null,
      used_today: await countUsed(tx, asker),
      limit,
    }))

    on.post('/ai/chat', asking, (database, asker, question) => {
      if (!limit) throw new Refusal('assistant_off')
      return counted(database, asker, limit, () =>
        service
          ? answerWithService(service(asker.shop), database, asker, question)
          : inTurn(asker.business, () => answerWithoutService(database, asker, question)),
      )
    })

    on.post('/ai/read-photo', { ...asking, uploadMegabytes: 8 }, (database, asker, { kind, file }) => {
      if (!service) throw new Refusal('no_photo_reader')
      return counted(database, asker, limit, () => readPhoto(service(asker.shop), kind, file.bytes))
    })
  })

async function countUsed(tx: Transaction, { shop, day }: Asker) {
  const today = await tx.find<{ used: number }>(
    sql`select used from assistant_use where shop_id = ${shop} and day = ${day}`,
  )
  return today?.used ?? 0
}

/** Counted before it is answered, so that many at once don't get round the limit, and given back when it fails. */
async function counted<Answer>(
  database: Database,
  { shop, day }: Asker,
  limit: number,
  answer: () => Promise<Answer>,
) {
  const isAllowed = await database.transaction((tx) =>
    tx.run(sql`
      insert into assistant_use (shop_id, day, used) values (${shop}, ${day}, 1)
      on conflict (shop_id, day) do update set used = assistant_use.used + 1 where assistant_use.used < ${limit}`),
  )
  if (!isAllowed) throw new Refusal('assistant_limit', { limit })
  try {
    return await answer()
  } catch (error) {
    await database.transaction((tx) =>
      tx.run(sql`update assistant_use set used = used - 1 where shop_id = ${shop} and day = ${day}`),
    )
    throw error
  }
}
