-- True for the step in which the repair was given up and the phone began to wait for its owner. Until now, the note ✗ marked such
-- a step.
alter table repair_log add column unfixed boolean not null default false;
update repair_log set unfixed = true, note = null where note = '✗';
-- If a repair is given up at present, mark its last step even if the note isn't ✗.
update repair_log log set unfixed = true
from repair_job job
where job.shop_id = log.shop_id and job.id = log.job_id and job.unfixed_on is not null and not log.unfixed
  and log.seq = (select max(seq) from repair_log last where last.shop_id = job.shop_id and last.job_id = job.id);

-- Whether the repair was already given up (`unfixed`) before this trip to the lab. Cancelling the trip restores that state.
alter table lab_trip add column unfixed_before boolean not null default false;
update lab_trip trip set unfixed_before = true
where status = 'at_lab' and (
  select unfixed from repair_log log
  where log.shop_id = trip.shop_id and log.job_id = trip.job_id and log.at < trip.created_at order by seq desc limit 1
);
