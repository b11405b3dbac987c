import { folded, soundToFind } from '../../../contract/search.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import type { Asker } from '../../core/http/requests.ts'
import { isAdmitted } from '../../users/me.ts'
import { staffOf } from '../../users/staff.ts'

/** Whom and what the words of a question may name. */
export interface Names {
  shop: Named
  /** The other shops of the business in which the asker may work. */
  branches: Named[]
  staff: Named[]
  isGoods: (word: string) => boolean
  isPerson: (word: string) => boolean
}
export interface Named {
  id: string
  name: string
}

/** Of "Hamza Ali" also حمزہ. */
export function isWordOf(name: string, word: string): boolean {
  const sound = soundOfName(word)
  return folded(name)
    .split(' ')
    .some((his) => his === word || (!!sound && sound === soundToFind(his)))
}

/** "Chargers" are each a charger. */
export const singular = (word: string) => word.replace(/^([a-z]{3,})s$/, '$1')

export async function findNames(tx: Transaction, asker: Asker, words: string[]): Promise<Names> {
  const { shop, business, user } = asker
  const shops = await tx.list<Named>(sql`
    select id, name from shop where business_id = ${business}
      and id in (select shop_id from shop_member where user_id = ${user.id} and ${isAdmitted})`)
  const people = await tx.list<{ word: string }>(sql`
    select word from unnest(${words}::text[], ${words.map(soundOfName)}::text[]) asked (word, sound)
    where exists (
      select from party where shop_id = ${shop} and (hidden_at is null or balance_paisa <> 0)
        and (strpos(concat_ws(' ', '', names, places, digits, ''), ' ' || word || repeat(' ', (length(word) < 3)::int)) > 0 or strpos(sounds, sound) > 0)
    )`)
  // Also what this shop never had: "no Nokia" is an answer.
  const goods = await tx.one<{ words: string }>(sql`
    with its as (select ${shop}::uuid as shop)
    select lower(string_agg(distinct name, ' ')) as words from (
      select concat_ws(' ', name, name_ur) from its, brand where shop_id is null or shop_id = shop
      union all select name from its, model where shop_id is null or shop_id = shop
      union all select name from its, storage where shop_id is null or shop_id = shop
      union all select concat_ws(' ', name, name_ur) from its, colour where shop_id is null or shop_id = shop
      union all select concat_ws(' ', brand, name, name_ur, variant, compatible) from its, item where shop_id = shop
    ) known (name)`)
  const ofGoods = new Set(goods.words.match(/[\p{L}\p{N}+]+/gu)?.map(singular))
  const ofPeople = new Set(people.map(({ word }) => word))
  return {
    shop: shops.find(({ id }) => id === shop)!,
    branches: shops.filter(({ id }) => id !== shop),
    staff: await tx.list<Named>(sql`select id, name from app_user where ${staffOf(shop)} order by name`),
    isGoods: (word) => ofGoods.has(singular(word)),
    isPerson: (word) => ofPeople.has(word),
  }
}

/** In Latin letters a short sound is in too many names: "kul" would be every Cell Point. */
function soundOfName(word: string) {
  const sound = soundToFind(word)
  return sound && (sound.length > 4 || /[\u0600-\u06ff]/.test(word)) ? sound : null
}
