import type { Message } from '../../common/records/message.ts';
import type { Task } from '../../common/records/task.ts';
import { dayMs } from '../../common/time/durations.ts';
import { MediaRepo } from '../../runtime/media/media-repo.ts';
import { MessageStore } from '../../runtime/org/chats/stores/message-store.ts';
import type { Database } from '../../runtime/storage/database.ts';
import { TasksRepo } from '../../runtime/tasks/store/tasks-repo.ts';
import { insertRows } from './insert-rows.ts';
import { sampleLine } from './sample-line.ts';
import { sampleTask } from './sample-task.ts';

/** How much an everyday company has of what its lists show. */
export const amounts = { chats: 131, hits: 60, media: 130, open: 160, ended: 80, older: 620, todos: 230 } as const;

interface Filled {
  agentId: string;
  /** A chat of that agent, whose own lines end before the number 1000. */
  chatId: string;
  now: number;
}

/** Fills the lists of a company: of one agent's chats, lines about a zebra, media and work, and of the owner's to-dos. */
export function fillLists(db: Database, { agentId, chatId, now }: Filled): void {
  const each = (count: number, make: (n: number) => void) => Array.from({ length: count }, (_, n) => make(n));
  const [lines, media, tasks] = [new MessageStore(db), new MediaRepo(db), new TasksRepo(db)];
  const task = (id: string, fields: Partial<Task>) => tasks.insert(sampleTask(id, { createdAt: now, ...fields }));
  const ended = (id: string, completedAt: number) =>
    task(id, { assigneeId: agentId, status: 'done', completedAt, updatedAt: completedAt });
  db.tx(() => {
    each(amounts.chats, (n) => {
      insertRows(db, 'conversations', { id: `room_${n}`, title: `Customer ${n}`, created_by: 'human', updated_at: n });
      for (const [member_id, kind] of [
        [agentId, 'agent'],
        ['human', 'human'],
      ] as const)
        insertRows(db, 'members', { conversation_id: `room_${n}`, member_id, kind, joined_at: 1 });
    });
    each(amounts.hits, (n) =>
      lines.insert({
        ...(sampleLine(1000 + n) as Message),
        conversationId: chatId,
        authorId: agentId,
        body: `The zebra ${n}`,
        createdAt: now + n,
      }),
    );
    db.run('UPDATE conversations SET last_seq = ? WHERE id = ?', [1000 + amounts.hits, chatId]);
    each(amounts.media, (n) => {
      const file = { mime: 'image/png', name: `Photo ${n}.png` };
      const fileId = String(n).padStart(64, '0');
      insertRows(db, 'files', { id: fileId, ...file, created_at: now });
      media.insert({ fileId, conversationId: chatId, kind: 'image', ...file }, now + n);
    });
    each(amounts.open, (n) => task(`open_${n}`, { assigneeId: agentId, kind: n % 2 ? 'quest' : 'todo' }));
    each(amounts.ended, (n) => ended(`ended_${n}`, now - n));
    // The day three weeks ago lies behind all that has ended since.
    each(amounts.older, (n) => ended(`since_${n}`, now - 15 * dayMs - n));
    ended('weeks_ago', now - 21 * dayMs);
    each(amounts.todos, (n) => task(`todo_${n}`, { title: `Call customer ${n}` }));
  });
}
