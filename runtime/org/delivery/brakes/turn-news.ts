import { jsonObject } from '../../../../common/columns.ts';
import { asText, type JsonObject } from '../../../../common/json.ts';
import { weekMs } from '../../../../common/time/durations.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { type DoneBefore, isNew, type Remembered } from './what-is-new.ts';

type Needs = Pick<Services, 'db' | 'kv' | 'clock' | 'tools'>;

interface Look {
  /** The last result that was looked at. */
  seq: number;
  isNew: boolean;
}

const deeds = 'done-before';
const looks = 'turn-news';

/** Whether the turn has brought anything new so far. Each of its calls is looked at once. */
export function broughtNews({ db, kv, clock, tools }: Needs, runId: string): boolean {
  const { seq, isNew: wasNew } = kv.get<Look>(looks, runId) ?? { seq: 0, isNew: false };
  const now = clock.now();
  return db.tx(() => {
    const results = `SELECT seq, data ->> '$.callId' AS callId FROM run_items
      WHERE run_id = :runId AND seq > :seq AND kind = 'tool_result' AND data ->> '$.ok'`;
    const last = db.get<{ seq: number | null }>(`SELECT max(seq) AS seq FROM (${results})`, { runId, seq })?.seq;
    if (!last) return wasNew;
    // What was written may be long, and only its length counts.
    const calls = db.all(
      `SELECT name, data ->> '$.own' AS own, data ->> '$.category' AS category, data ->> '$.resource' AS resource,
         json_remove(data -> '$.args', '$.content') AS args, length(data ->> '$.args.content') AS chars
       FROM run_items WHERE run_id = :runId AND kind = 'tool_call' AND data ->> '$.subconscious' IS NULL
         AND data ->> '$.callId' IN (SELECT callId FROM (${results})) ORDER BY seq`,
      { runId, seq },
    );
    const before: DoneBefore = {
      get: (key) => kv.get<Remembered>(deeds, sha256Hex(key)),
      set: (key, done) => kv.set(deeds, sha256Hex(key), done, now),
    };
    const news = calls.filter((row) => {
      const name = asText(row.name);
      const call = {
        name,
        own: row.own === 1,
        category: asText(row.category) || tools.get(name)?.category,
        resource: asText(row.resource),
        args: jsonObject<JsonObject>(row.args),
        contentChars: Number(row.chars ?? 0),
      };
      return isNew(call, before);
    });
    const found = wasNew || news.length > 0;
    kv.set(looks, runId, { seq: last, isNew: found } satisfies Look, now);
    for (const namespace of news.length > 0 ? [deeds, looks] : []) kv.deleteOlder(namespace, now - weekMs);
    return found;
  });
}

/** Whether there is work behind a line that the run wrote, or a reason from outside its chat. In doubt there is none. */
export function hasWorkBehind(services: Needs & Pick<Services, 'runs' | 'log'>, runId: string): boolean {
  const check = () => {
    const trigger = services.runs.get(runId)?.trigger;
    return (trigger !== undefined && trigger !== 'message' && trigger !== 'review') || broughtNews(services, runId);
  };
  return guarded(services.log, 'run work unknown for the loop guard', check, { runId }) ?? false;
}
