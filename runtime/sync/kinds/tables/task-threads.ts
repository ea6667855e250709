import type { JsonObject } from '../../../../common/json.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { chatFileIds } from '../../../org/chats/files/line-files.ts';
import { blockStateNamespace } from '../../../org/chats/stores/chat-dependents.ts';
import type { Services } from '../../../services.ts';
import { companyPcOf, originOf } from '../../../visibility/company-chats.ts';
import type { Arrival } from '../sync-kind.ts';

/**
 * The thread of a task goes with it. One PC deleted both, but the task was changed here after that, and so it stays. On a
 * member's PC the company alone says what is there.
 */
export function outlivesRemoval(services: Services, chatId: string, { at, personId }: Arrival): boolean {
  if (personId || companyPcOf(services, chatId)) return false;
  const task = services.sync.records.units.get('tasks', chatId);
  return task !== undefined && !task.gone && task.at > at;
}

/**
 * It was deleted on one PC, and opened once more before the other one heard of that: its older lines are there alone. Where it was
 * opened later stands in the record until that PC has seen it.
 */
export function openedAnew(
  services: Services,
  chatId: string,
  { created_at }: JsonObject,
): { at: number; where: 'here' | 'there' } | undefined {
  if (services.tasks.repo.get(chatId) === undefined || companyPcOf(services, chatId)) return undefined;
  const [here, there] = [services.chats.require(chatId).createdAt, Number(created_at)];
  if (here === there) return undefined;
  return here > there ? { at: here, where: 'here' } : { at: there, where: 'there' };
}

/**
 * For a PC that has heard all that another one had. Where a task was deleted on one of them, and its thread opened for the first
 * time on the other, no removal tells of the thread. It ends with its task, and not now: should a third PC have changed the
 * task since, both come back.
 */
export function removeLeftThreads(services: Pick<Services, 'db' | 'kv' | 'chats' | 'log'>): void {
  const { db, chats, log } = services;
  const left = db.all<{ id: string; endedAt: number }>(
    `SELECT chat.id, max(task.at, chat.created_at) AS endedAt
     FROM conversations chat CROSS JOIN sync_units task ON task.kind = 'tasks' AND task.key = chat.id
     WHERE task.gone = 1 AND NOT EXISTS (SELECT 1 FROM tasks WHERE id = chat.id)`,
  );
  for (const { id, endedAt } of left) {
    // What a member wrote to the company stays with them, and says that nobody there reads it.
    if (!chats.get(id) || companyPcOf(services, id) || originOf(services, 'tasks', id)) continue;
    const remove = () => {
      chats.remove(id);
      db.run("UPDATE sync_marks SET at = ? WHERE kind = 'conversations' AND key = ?", [endedAt, id]);
    };
    guarded(log, 'thread of a deleted task not removed', () => db.tx(remove), { id });
  }
}

/** Whoever deleted the chat has seen all versions of what belongs to it, so it gets new ones. */
export function sendThreadAgain(services: Services, chatId: string): void {
  const { db, kv, sync, chats } = services;
  db.afterCommit(() => {
    const { records } = sync;
    const chat = chats.get(chatId);
    if (!chat) return;
    records.settle();
    const lines = chats.messageStore.idsIn(chatId);
    const keys: Record<string, readonly string[]> = {
      files: chatFileIds(services, chat),
      messages: lines,
      chat_notes: [chatId],
      reads: [chatId],
      blocks: lines.flatMap((id) => kv.keys(blockStateNamespace, `${id}:`)),
    };
    const units = Object.entries(keys).flatMap(([kind, ofKind]) =>
      ofKind.flatMap((key) => records.units.get(kind, key) ?? []),
    );
    db.tx(() =>
      records.stamps.reserve(units.length, () => {
        for (const unit of units) if (!unit.gone) records.stamp({ ...unit, at: unit.at + 1 });
      }),
    );
  });
}
