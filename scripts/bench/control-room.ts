/*
 * Builds a database with thousands of small businesses and then measures nothing itself: it hands
 * back a shop client signed in as the provider. The rows are inserted in one transaction through a
 * direct connection, which is closed before `startShop` starts a server with the same settings.
 * The page lists name the paths to request for each measured view.
 */
import { openDatabase } from '../../server/core/database/open-database.ts'
import { readEnvironment } from '../../server/core/environment.ts'
import { saveProvider } from '../../server/users/providers.ts'
import { hashCredential } from '../../server/users/secrets.ts'
import { password, startShop } from './shop.ts'

export const controlRoomPages = {
  'the list of shops': ['/admin/shops'],
  'a search among them': ['/admin/shops?q=mobiles 42'],
  'the usage view (2 requests)': ['/admin/business/overview', '/admin/business/shops'],
}

/**
 * Fills a provider's database with 5,000 customers, and starts a server on which the provider is signed in. Every tenth customer
 * has a branch.
 */
export async function startServerWithCustomers(settings: { DATABASE_URL: string; DATA_DIR: string }) {
  const database = await openDatabase(readEnvironment(settings))
  const provider = { name: 'Support', phone: '03912345600', password_hash: await hashCredential(password) }
  await database.transaction(async (tx) => {
    // The id of a business is the MD5 of its number, so each insert can compute it again without a
    // lookup. Phones come from the number and the place of the role: the manager of customer 12
    // gets 3900000000 + 120 + 2, so 03900000122. The branches bring the shops to 5,500, and the
    // 15,000 users get 20 sign-ins each.
    await tx.script(`
      insert into business (id, created_at) select md5(n::text)::uuid, now() - n * interval '8 hours' from generate_series(1, 5000) n;
      insert into shop (business_id, name, city)
      select md5(n::text)::uuid, 'Mobiles ' || n || branch, 'Lahore'
      from generate_series(1, 5000) n, unnest(array['', ' branch']) branch where branch = '' or n % 10 = 0;
      insert into app_user (business_id, name, phone, role, password_hash)
      select md5(n::text)::uuid, role || ' ' || n, '0' || 3900000000 + n * 10 + place, role, 'none'
      from generate_series(1, 5000) n, unnest(array['owner', 'manager', 'salesman']) with ordinality staff (role, place);
      insert into shop_member select shop.id, app_user.id from shop join app_user using (business_id);
      insert into sign_in (user_id, method, last_seen_at)
      select id, 'password', now() - random() * interval '200 days' from app_user, generate_series(1, 20);
      analyze`)
    await saveProvider(tx, provider)
  })
  await database.close()
  return startShop(settings, provider.phone)
}
