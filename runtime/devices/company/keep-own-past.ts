import { orderedPair } from '../../../common/chats/direct-pair.ts';
import { type OwnInChat, ownChoices, ownInChatPatch, withoutOwnChoices } from '../../../common/chats/own-in-chat.ts';
import { type EachField, jsonObject, toJson } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';
import type { Services } from '../../services.ts';

const mark = 'own past of';

/** In which columns the person of a PC stands as "human". Appointments stay so: no other PC gets them. */
const named = {
  messages: ['author_id'],
  members: ['member_id'],
  conversations: ['created_by'],
  agents: ['created_by'],
  tasks: ['created_by', 'assigned_by'],
  schedules: ['owner_id'],
  chat_notes: ['updated_by'],
} as const;

/**
 * A partner's PC joins with all that they had before: from now on "human" is the owner in its records, so what was the
 * partner's gets their own id. Once for each joining, for the owner's records come next.
 */
export function keepOwnPast({ db, kv, clock, pcs, bus }: Pick<Services, 'db' | 'kv' | 'clock' | 'pcs' | 'bus'>): void {
  const person = pcs.person();
  if (person === humanId || kv.get('sync', mark) === person) return;
  db.tx(() => {
    for (const [table, columns] of Object.entries(named))
      for (const column of columns)
        db.run(`UPDATE ${table} SET ${column} = :person WHERE ${column} = :humanId`, { person, humanId });
    db.run(
      `UPDATE tasks SET assignee_id = :person
       WHERE assignee_kind = 'human' AND COALESCE(assignee_id, :humanId) = :humanId`,
      { person, humanId },
    );
    db.run(
      `UPDATE tasks SET waiting_on = json_set(waiting_on, '$.who', :person)
       WHERE json_valid(waiting_on) AND waiting_on ->> '$.who' = :humanId`,
      { person, humanId },
    );
    // What they had given agents to do stays their order, and goes back to them.
    db.run(
      `UPDATE tasks SET ledger = json_set(ledger, '$.partner', :person)
       WHERE json_valid(ledger) AND COALESCE(assigned_by, created_by) = :person`,
      { person },
    );
    db.run(
      `UPDATE tasks SET ledger = json_set(ledger, '$.givers', (
         SELECT json_group_array(IIF(value = :humanId, :person, value)) FROM json_each(ledger, '$.givers')))
       WHERE json_valid(ledger) AND :humanId IN (SELECT value FROM json_each(ledger, '$.givers'))`,
      { person, humanId },
    );
    db.run(
      `UPDATE schedules SET payload = json_set(payload, '$.pc', :pc)
       WHERE json_valid(payload) AND kind = 'message' AND owner_id = :person`,
      { person, pc: pcs.self()?.id ?? null },
    );
    for (const row of db.all('SELECT id, pinned, settings FROM conversations')) {
      const settings = jsonObject<ChatSettings>(row.settings) ?? {};
      const pinned = row.pinned === 1 || undefined;
      // What they had put away stays so for everybody: it is of no interest to the owner.
      const places = { archivedAt: undefined, parentId: undefined };
      const own = { ...ownChoices(settings), pinned, at: undefined, ...places } satisfies EachField<OwnInChat>;
      if (Object.values(own).every((value) => value === undefined)) continue;
      db.run('UPDATE conversations SET pinned = 0, settings = ? WHERE id = ?', [
        toJson({ ...withoutOwnChoices(settings), ...ownInChatPatch(person, own) }),
        String(row.id),
      ]);
    }
    for (const row of db.all(`SELECT id, settings FROM conversations WHERE settings ->> '$.directPair' IS NOT NULL`)) {
      const settings = jsonObject<ChatSettings>(row.settings);
      const [one = '', other = ''] = settings?.directPair ?? [];
      const own = (id: string) => (id === humanId ? person : id);
      const directPair = orderedPair(own(one), own(other));
      db.run('UPDATE conversations SET settings = ? WHERE id = ?', [
        toJson({ ...settings, directPair }),
        String(row.id),
      ]);
    }
    kv.set('sync', mark, person, clock.now());
    // Pages read all anew.
    db.afterCommit(() => bus.emit('ids.moved', { ids: [] }));
  });
}
