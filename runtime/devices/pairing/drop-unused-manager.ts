import { rmSync } from 'node:fs';
import type { Services } from '../../services.ts';
import { agentFolderPath } from '../../storage/agent-folder.ts';
import { suspendMarking } from '../../storage/sync-units/mark-changes.ts';

const untouched = `SELECT id, space_id AS space FROM agents WHERE updated_at = created_at AND template = 'manager'
  AND (SELECT count(*) FROM agents) = 1
  AND NOT EXISTS (SELECT 1 FROM messages) AND NOT EXISTS (SELECT 1 FROM tasks) AND NOT EXISTS (SELECT 1 FROM runs)`;

/**
 * A PC's first start hires a Manager. When that PC joins a company before anybody had a word with it, the company would have
 * one Manager more for each PC. No other device has heard of it yet, so it goes without a trace.
 */
export function dropUnusedManager({
  db,
  bus,
  paths,
  agentCore,
}: Pick<Services, 'db' | 'bus' | 'paths' | 'agentCore'>): void {
  const found = db.get<{ id: string; space: string | null }>(untouched);
  // What the person has told it about themselves is in no chat.
  if (!found || agentCore.human(found.id)) return;
  const { id, space } = found;
  const chats = db.all<{ id: string }>('SELECT conversation_id AS id FROM members WHERE member_id = ?', [id]);
  db.tx(() => {
    const marking = suspendMarking(db);
    for (const chat of chats) db.run('DELETE FROM conversations WHERE id = ?', [chat.id]);
    db.run('DELETE FROM agents WHERE id = ?', [id]);
    db.run('DELETE FROM spaces WHERE id = ?', [space]);
    const user = db.get<{ n: number }>('DELETE FROM users WHERE ref = ? RETURNING n', [id])?.n;
    const gone: (string | null)[] = [id, space, ...chats.map((chat) => chat.id)];
    for (const table of ['sync_marks', 'sync_units']) {
      for (const key of gone) db.run(`DELETE FROM ${table} WHERE key = ?`, [key]);
      db.run(`DELETE FROM ${table} WHERE kind = 'users' AND key = ?`, [String(user)]);
    }
    marking.resume();
  });
  rmSync(agentFolderPath(paths.data, id), { recursive: true, force: true });
  bus.emit('agent.removed', { id });
  for (const chat of chats) bus.emit('conversation.removed', { id: chat.id });
}
