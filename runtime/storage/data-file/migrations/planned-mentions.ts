import { mentionsIn } from '../../../../common/chats/mentions.ts';
import { jsonList, jsonObject, type Row, textOrUndefined, toJson } from '../../../../common/columns.ts';
import type { Database } from '../../database.ts';
import { canonicalHash } from '../../sync-units/canonical-hash.ts';

interface Known {
  id: string;
  name: string;
  isAgent: number;
  isHere: number;
}

/**
 * A planned message keeps the ids of those whom it names. Until now a page noted its agents alone, and everybody else was read
 * from its words once it went out.
 */
export function plannedMentions(db: Database): void {
  const sql = "SELECT * FROM schedules WHERE kind = 'message' AND active = 1 AND instr(payload, '@') > 0";
  for (const schedule of db.all<Row & { id: string }>(sql)) {
    const payload = jsonObject<{ body?: unknown; mentions?: unknown }>(schedule.payload);
    if (typeof payload?.body !== 'string') continue;
    const noted = jsonList<string>(toJson(payload.mentions ?? []));
    // Whoever the owner names may join until the line goes out.
    const known = db.all<Known>(
      `SELECT id, name, isAgent, member_id IS NOT NULL AS isHere FROM (
         SELECT id, name, 1 AS isAgent FROM agents WHERE archived_at IS NULL
         UNION ALL SELECT id, name, 0 FROM people WHERE status <> 'revoked')
       LEFT JOIN members ON member_id = id AND conversation_id = :chat AND left_at IS NULL
       WHERE id <> :author AND (member_id IS NOT NULL OR :author = 'human')`,
      { chat: textOrUndefined(schedule.conversation_id) ?? '', author: String(schedule.owner_id) },
    );
    const meant = known.filter(({ isAgent }) => !isAgent || noted.length === 0);
    const named = (isHere: number) =>
      meant.flatMap((one) => (one.isHere === isHere ? { id: one.id, names: [one.name] } : []));
    const mentions = [...new Set([...noted, ...mentionsIn(payload.body, named(1), named(0))])];
    const changed = toJson({ ...payload, mentions });
    const { next_at, last_at, runs, lease, ...state } = schedule;
    // A unit that matched its row goes on matching, so no peer sees a change.
    db.run("UPDATE sync_units SET h = :after WHERE kind = 'schedules' AND key = :id AND h = :before", {
      id: schedule.id,
      before: canonicalHash(state),
      after: canonicalHash({ ...state, payload: changed }),
    });
    db.run('UPDATE schedules SET payload = ? WHERE id = ?', [changed, schedule.id]);
  }
}
