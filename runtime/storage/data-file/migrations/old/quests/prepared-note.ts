import { jsonObject } from '../../../../../../common/columns.ts';
import { isPlainObject, type JsonObject, trimmed } from '../../../../../../common/json.ts';
import { foldText } from '../../../../../../common/text/fold-text.ts';
import type { Database } from '../../../../database.ts';
import type { OldTask } from './old-task.ts';

/** What an agent had prepared for a task moves into its notes. */
export function appendPreparedNote(db: Database, task: OldTask): void {
  const prep = jsonObject<JsonObject>(task.prep);
  const note = trimmed(prep?.note);
  if (!prep || !note) return;
  const agent = db.get('SELECT name FROM agents WHERE id = ?', [trimmed(prep.by ?? prep.agentId)]);
  const prepared = [`Prepared by ${agent?.name ?? 'an agent'}: ${note}`, ...linkLines(prep.links)].join('\n');
  const notes = [task.notes.trimEnd(), prepared].filter(Boolean).join('\n\n');
  db.run('UPDATE tasks SET notes = ? WHERE id = ?', [notes, task.id]);

  const summary = trimmed(jsonObject<JsonObject>(task.result)?.summary);
  const text = foldText([task.title, notes, task.done_when ?? '', summary].join(' '));
  db.run('DELETE FROM tasks_fts WHERE rowid = (SELECT rowid FROM tasks WHERE id = ?)', [task.id]);
  db.run('INSERT INTO tasks_fts (rowid, task_id, text) SELECT rowid, id, ? FROM tasks WHERE id = ?', [text, task.id]);
}

function linkLines(links: unknown): string[] {
  return (Array.isArray(links) ? links : []).filter(isPlainObject).flatMap((link) => {
    const url = trimmed(link.url);
    return url ? `- [${trimmed(link.label) || url}](${url})` : [];
  });
}
