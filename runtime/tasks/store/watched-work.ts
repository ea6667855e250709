// What the watchdog's passes have to look at, so that they need not read every open task.
import { numberOrUndefined } from '../../../common/columns.ts';
import type { Database } from '../../storage/database.ts';
import { anyOpen } from '../../storage/task-statuses.ts';
import { isOpen } from './task-filter.ts';

const field = (column: string, path: string) => `IIF(json_valid(${column}), ${column} ->> '$.${path}', NULL)`;
const wait = (path: string) => field('t.waiting_on', path);
const movedAt = (table: string) => `COALESCE(${field(`${table}.ledger`, 'movedAt')}, ${table}.created_at)`;

const toFollowUp = `t.status = 'waiting' AND ${wait('followedUp')} IS NOT TRUE`;
const behindOpenWork = `EXISTS (SELECT 1 FROM json_each(${wait('ids')}) awaited
  CROSS JOIN tasks ahead ON ahead.id = awaited.value WHERE +ahead.status IN ${anyOpen})`;

/** For a wait on somebody who is no longer there. */
const awaitedIsGone = `(${wait('on')} = 'who' AND ${wait('who')} IN (SELECT id FROM agents WHERE archived_at IS NOT NULL
  UNION ALL SELECT id FROM people WHERE status = 'revoked'))`;

/** So begins the reason of a wait for the person that an archived agent has left behind. */
export const parkedFor = 'Owner archived: ';
const hasOwnerAgain = `(${wait('why')} GLOB '${parkedFor}*'
  AND EXISTS (SELECT 1 FROM agents a WHERE a.id = t.assignee_id AND a.archived_at IS NULL))`;

/** Waits whose time has come, that need a time, or that wait for what has ended or for who has left. */
export function waitsToCheck(db: Database, now: number): string[] {
  const sql = `SELECT t.id FROM tasks t WHERE t.status = 'waiting'
    AND ((${toFollowUp} AND (COALESCE(${wait('until')} <= ?, ${wait('on')} = 'outside') OR ${awaitedIsGone}))
      OR (${wait('on')} = 'task' AND NOT ${behindOpenWork}) OR ${hasOwnerAgain})
    ORDER BY t.sort, t.rowid`;
  return db.all(sql, [now]).map(({ id }) => String(id));
}

export function nextFollowUpAfter(db: Database, now: number): number | undefined {
  const sql = `SELECT MIN(${wait('until')}) AS until FROM tasks t WHERE ${toFollowUp} AND ${wait('until')} > ?`;
  return numberOrUndefined(db.get(sql, [now])?.until);
}

export function timedWork(db: Database): string[] {
  return db.all(`SELECT t.id FROM tasks t WHERE ${isOpen} AND t."at" IS NOT NULL`).map(({ id }) => String(id));
}

/** Open work whose people or agents were told of a time that is still to come: a clock was ahead. */
export function toldEarly(db: Database, after: number): string[] {
  const sql = `SELECT t.id FROM tasks t WHERE ${isOpen}
    AND (${field('t.ledger', 'ringedAt')} > :after OR (${wait('followedUp')} IS TRUE AND ${wait('until')} > :after))`;
  return db.all(sql, { after }).map(({ id }) => String(id));
}

export interface IdleWork {
  id: string;
  ownerId: string;
  /** Its own, as `standsStillSince` has it, or the last move of one of its to-dos. */
  since: number;
  /** How far up it has been reported since that move. */
  level: number;
  /** A reminder will bring it up, or its quest, or a to-do of it. */
  comesUp: boolean;
}

/** Asked once for all rows. */
const reminded = `(SELECT task_id FROM schedules WHERE kind = 'reminder' AND active = 1)`;

/** The agents' open work that nothing holds back and that has not moved since `movedBefore`, the oldest first. */
export function idleWork(db: Database, now: number, movedBefore: number): IdleWork[] {
  const rows = db.all<Omit<IdleWork, 'comesUp'> & { comesUp: number }>(
    `WITH idle AS MATERIALIZED (
       SELECT t.id, t.parent_id, t.assignee_id AS ownerId, ${field('t.ledger', 'escalated')} AS escalated,
         MAX(${movedAt('t')}, COALESCE(${wait('since')}, 0), COALESCE(t."at", 0), IIF(t.kind = 'quest',
           (SELECT COALESCE(MAX(${movedAt('step')}), 0) FROM tasks step WHERE step.parent_id = t.id), 0)) AS since
       FROM tasks t
       WHERE ${isOpen} AND t.assignee_kind = 'agent' AND t.assignee_id <> 'human' AND COALESCE(t."at", 0) <= :now
         AND (t.status = 'open' OR (${wait('on')} IS NOT 'paused' AND COALESCE(${wait('until')}, 0) <= :now
           AND NOT (${wait('on')} IS 'task' AND ${behindOpenWork}))))
     -- Once a to-do that had moved is gone, it stands still for longer than was told. What lies ahead, a wrong clock told.
     SELECT id, ownerId, since,
       IIF(escalated ->> 'since' BETWEEN since AND :now, escalated ->> 'level', 0) AS level,
       (id IN ${reminded} OR parent_id IN ${reminded}
         OR EXISTS (SELECT 1 FROM tasks step WHERE step.parent_id = idle.id AND step.id IN ${reminded})) AS comesUp
     FROM idle WHERE since <= :movedBefore ORDER BY since, id`,
    { now, movedBefore },
  );
  return rows.map((row) => ({ ...row, comesUp: row.comesUp === 1 }));
}

export function archivedOwners(db: Database): string[] {
  const sql = `SELECT a.id FROM agents a WHERE a.archived_at IS NOT NULL
    AND EXISTS (SELECT 1 FROM tasks t WHERE t.assignee_id = a.id AND ${isOpen})`;
  return db.all(sql).map(({ id }) => String(id));
}

/** Another PC may have given them something before it heard that they are gone. */
export function goneHolders(db: Database): string[] {
  const sql = `SELECT p.id FROM people p WHERE p.status = 'revoked'
    AND EXISTS (SELECT 1 FROM tasks t WHERE t.assignee_id = p.id AND ${isOpen})`;
  return db.all(sql).map(({ id }) => String(id));
}

/** Those who are there again while work that they had left may still be with somebody else. */
export function returnedOwners(db: Database): string[] {
  const sql = `SELECT a.id FROM agents a WHERE a.archived_at IS NULL AND a.id IN (
    SELECT value ->> 'by' FROM tasks t, json_each(t.ledger, '$.left') WHERE ${isOpen})`;
  return db.all(sql).map(({ id }) => String(id));
}

/** The open work that an agent had when it was archived. */
export function leftBy(db: Database, agentId: string): string[] {
  const sql = `SELECT t.id FROM tasks t WHERE ${isOpen} AND EXISTS (
    SELECT 1 FROM json_each(t.ledger, '$.left') WHERE value ->> 'by' = ?) ORDER BY t.created_at, t.id`;
  return db.all(sql, [agentId]).map(({ id }) => String(id));
}

/** People's open asks that no line shows, with who made them. */
export function asksWithoutLine(db: Database): { id: string; createdBy: string }[] {
  return db.all(
    `SELECT t.id, t.created_by AS createdBy FROM tasks t JOIN agents a ON a.id = t.created_by
     WHERE ${isOpen} AND t.assignee_kind = 'human' AND t.widget IS NOT NULL AND t.message_id IS NULL
       AND a.archived_at IS NULL AND COALESCE(t.client_id, '') NOT GLOB 'apr:*'
     ORDER BY t.created_at LIMIT 500`,
  );
}
