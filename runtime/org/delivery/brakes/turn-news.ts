import { jsonObject } from '../../../../common/columns.ts';
import { asText, type JsonObject } from '../../../../common/json.ts';
import { weekMs } from '../../../../common/time/durations.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { type DoneBefore, type News, newsOfCall, type Remembered } from './what-is-new.ts';

type Needs = Pick<Services, 'db' | 'kv' | 'clock' | 'tools'>;

interface Look {
  /** The last result that was looked at. */
  seq: number;
  isNew: boolean;
  isText?: boolean;
}

const deeds = 'done-before';
const looks = 'turn-news';

/** Whether the turn has brought anything new so far. */
export function broughtNews(services: Needs, runId: string): boolean {
  return newsOfTurn(services, runId) === 'new';
}

/** The same for those who pass work to each other: the next version of a text is enough. */
export function broughtChange(services: Needs, runId: string): boolean {
  return newsOfTurn(services, runId) !== undefined;
}

/** Each of its calls is looked at once. */
function newsOfTurn({ db, kv, clock, tools }: Needs, runId: string): News | undefined {
  const last = kv.get<Look>(looks, runId) ?? { seq: 0, isNew: false };
  const now = clock.now();
  return db.tx(() => {
    const results = `SELECT seq, data ->> '$.callId' AS callId, data ->> '$.output' AS output FROM run_items
      WHERE run_id = :runId AND seq > :seq AND kind = 'tool_result' AND data ->> '$.ok'`;
    const params = { runId, seq: last.seq };
    const newest = db.get<{ seq: number | null }>(`SELECT max(seq) AS seq FROM (${results})`, params)?.seq;
    if (!newest) return foundBy(last);
    const calls = db.all(
      `WITH results AS MATERIALIZED (${results})
       SELECT name, data ->> '$.own' AS own, data ->> '$.category' AS category, data ->> '$.resource' AS resource,
         data -> '$.args' AS args, iif(name = 'apply_patch', output, '') AS diff
       FROM run_items JOIN results ON callId = data ->> '$.callId'
       WHERE run_id = :runId AND kind = 'tool_call' AND data ->> '$.subconscious' IS NULL ORDER BY run_items.seq`,
      params,
    );
    const before: DoneBefore = {
      get: (key) => kv.get<Remembered>(deeds, sha256Hex(key)),
      set: (key, done) => kv.set(deeds, sha256Hex(key), done, now),
    };
    const news = calls.map((row) => {
      const name = asText(row.name);
      const call = {
        name,
        own: row.own === 1,
        category: asText(row.category) || tools.get(name)?.category,
        resource: asText(row.resource),
        args: jsonObject<JsonObject>(row.args),
        diff: asText(row.diff),
      };
      return newsOfCall(call, before);
    });
    const look: Look = {
      seq: newest,
      isNew: last.isNew || news.includes('new'),
      isText: last.isText || news.includes('text'),
    };
    kv.set(looks, runId, look, now);
    for (const namespace of news.some(Boolean) ? [deeds, looks] : []) kv.deleteOlder(namespace, now - weekMs);
    return foundBy(look);
  });
}

function foundBy({ isNew, isText }: Look): News | undefined {
  return isNew ? 'new' : isText ? 'text' : undefined;
}

/** Whether there is work behind a line that the run wrote, or a reason from outside its chat. In doubt there is none. */
export function hasWorkBehind(services: Needs & Pick<Services, 'runs' | 'log'>, runId: string): boolean {
  const check = () => {
    const trigger = services.runs.get(runId)?.trigger;
    return (trigger !== undefined && trigger !== 'message' && trigger !== 'review') || broughtChange(services, runId);
  };
  return guarded(services.log, 'run work unknown for the loop guard', check, { runId }) ?? false;
}
