-- The document that the log entry is about, and another user who was involved, for example the salesman whose price an owner
-- approved.
alter table activity add column paper_id uuid, add column of_user_id uuid references app_user (id);

-- Fill the new columns of the existing log entries. The other user is found by his own log entry, which has the same timestamp.
with told as (
  select shop_id, id, entity, ref from activity
  where entity in ('expense', 'purchase', 'invoice', 'repair') and (
    action in ('approve', 'send', 'price_refused') or before_paisa is not null or was is not null or counts_on is not null
  )
),
paper as (
  select told.shop_id, told.id, coalesce(
    (select id from expense where entity = 'expense' and expense.shop_id = told.shop_id and no = ref),
    (select id from purchase where entity = 'purchase' and purchase.shop_id = told.shop_id and no = ref),
    (select id from sale where entity = 'invoice' and sale.shop_id = told.shop_id and no = ref),
    (select id from repair_job where entity = 'repair' and repair_job.shop_id = told.shop_id and no = ref)
  ) as paper_id
  from told
)
update activity set paper_id = paper.paper_id from paper where paper.shop_id = activity.shop_id and paper.id = activity.id;

update activity set of_user_id = other.user_id
from activity other
where other.shop_id = activity.shop_id and other.at = activity.at and other.ref = activity.ref and other.user_id <> activity.user_id
  and (activity.action, other.action) in (('approve', 'update'), ('send', 'create'));

drop index activity_sent;
create index activity_paper on activity (shop_id, paper_id) where action in ('approve', 'send');
