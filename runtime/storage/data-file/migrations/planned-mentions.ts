import { mentionsIn } from '../../../../common/chats/mentions.ts';
import { jsonList, jsonObject, type Row, toJson } from '../../../../common/columns.ts';
import type { Database } from '../../database.ts';
import { canonicalHash } from '../../sync-units/canonical-hash.ts';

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
    const members = db.all<{ id: string; name: string; isAgent: number }>(
      `SELECT id, name, 1 AS isAgent FROM agents WHERE id IN (SELECT member_id FROM members WHERE conversation_id = :chat)
       UNION ALL SELECT id, name, 0 FROM people WHERE id IN (SELECT member_id FROM members WHERE conversation_id = :chat)`,
      { chat: String(schedule.conversation_id) },
    );
    const meant = members.filter(({ isAgent }) => !isAgent || noted.length === 0);
    const mentions = [...new Set([...noted, ...mentionsIn(payload.body, meant)])];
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
