/** A pause becomes a waiting form of its own, and each of the owner's to-dos knows by itself that it has rung. */
export const stateWithoutQuirks = `
UPDATE tasks SET waiting_on = json_set(waiting_on, '$.on', 'paused', '$.why', 'Paused')
WHERE status = 'waiting' AND json_valid(waiting_on)
  AND waiting_on ->> 'on' = 'who' AND waiting_on ->> 'why' = 'Paused by you';

UPDATE tasks SET ledger = iif(
  json_valid(ledger),
  json_set(ledger, '$.ringedAt', max(coalesce(ledger ->> 'ringedAt', 0), rung.horizon)),
  json_object('ringedAt', rung.horizon)
)
FROM (
  SELECT CAST(coalesce(
    (SELECT value FROM kv WHERE ns = 'tasks' AND key = 'ringsTo'),
    unixepoch('subsec') * 1000
  ) AS INTEGER) AS horizon
) AS rung
WHERE assignee_kind = 'human' AND status IN ('open', 'waiting') AND "at" <= rung.horizon;

DELETE FROM kv WHERE ns = 'tasks' AND key = 'ringsTo';
`;
