import { type Database, sql, type Transaction } from '../../core/database/database.ts'
import type { Environment } from '../../core/environment.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, shopStaff } from '../../core/http/requests.ts'
import { answerWithService } from './conversation.ts'
import { readPhoto } from './photos.ts'
import { createAiServiceFactory } from './service.ts'

/** Answers questions about the shop, with the rights of the user who asks. Without an AI service, the assistant is off. */
export const assistant = (environment: Environment) =>
  defineRoutes((on) => {
    const limit = environment.AI_DAILY_LIMIT
    const createAiService = limit > 0 ? createAiServiceFactory(environment) : null
    // An AI service takes seconds to answer. So no transaction is open meanwhile, and no till has to wait.
    const routeOptions = { who: shopStaff, unlogged: true, ownTransactions: true } as const

    on.get('/ai/status', { who: shopStaff }, async (tx, asker) => ({
      configured: createAiService !== null,
      used_today: await countQuestionsToday(tx, asker),
      limit,
    }))

    on.post('/ai/chat', routeOptions, (database, asker, question) => {
      if (!createAiService) throw new Refusal('assistant_off')
      return answerWithinLimit(database, asker, limit, () =>
        answerWithService(createAiService(asker.shop), database, asker, question),
      )
    })

    on.post('/ai/read-photo', { ...routeOptions, uploadMegabytes: 8 }, (database, asker, { kind, file }) => {
      if (!createAiService) throw new Refusal('assistant_off')
      return answerWithinLimit(database, asker, limit, () =>
        readPhoto(createAiService(asker.shop), kind, file.bytes),
      )
    })
  })

async function countQuestionsToday(tx: Transaction, { shop, day }: Asker) {
  const row = await tx.find<{ question_count: number }>(
    sql`select question_count from assistant_use where shop_id = ${shop} and day = ${day}`,
  )
  return row?.question_count ?? 0
}

/**
 * Counts the question before it is answered, so that parallel questions can't exceed the limit. If answering fails, the question
 * isn't counted.
 */
async function answerWithinLimit<Answer>(
  database: Database,
  { shop, day }: Asker,
  limit: number,
  createAnswer: () => Promise<Answer>,
) {
  const isAllowed = await database.transaction((tx) =>
    tx.run(sql`
      insert into assistant_use (shop_id, day, question_count) values (${shop}, ${day}, 1)
      on conflict (shop_id, day) do update set question_count = assistant_use.question_count + 1 where assistant_use.question_count < ${limit}`),
  )
  if (!isAllowed) throw new Refusal('assistant_limit', { limit })
  try {
    return await createAnswer()
  } catch (error) {
    await database.transaction((tx) =>
      tx.run(
        sql`update assistant_use set question_count = question_count - 1 where shop_id = ${shop} and day = ${day}`,
      ),
    )
    throw error
  }
}
