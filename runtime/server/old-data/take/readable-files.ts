import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { humanId, systemId } from '../../../../common/ids.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { brief, countOf } from '../../../../common/text/cut-text.ts';
import { foldText } from '../../../../common/text/fold-text.ts';
import { slugOf } from '../../../../common/text/slug.ts';
import type { DataPaths } from '../../../storage/data-paths.ts';
import { oldDataPath, type TakeoverRecord } from '../../../storage/takeover-record.ts';
import type { OldChat, OldDatabase, OldTask } from './old-database.ts';

type Names = Map<string, string>;

const linesPerChat = 2000;
const maxChatChars = 50 * mebibyte;

export async function writeOldChats(paths: DataPaths, old: OldDatabase, { chats }: TakeoverRecord): Promise<void> {
  const names = namesIn(old);
  let room = maxChatChars;
  let position = 0;
  for (const chat of old.chats(linesPerChat)) {
    position++;
    const lines = chat.lines.filter(({ body }) => body.trim());
    if (lines.length === 0) continue;
    const text = [chatHead(chat), ...lines.map((line) => chatEntry(line, names))].join('\n');
    if (text.length > room) {
      chats.cut++;
      continue;
    }
    const file = `${String(position).padStart(3, '0')}-${slugOf(foldText(chat.title), 60) || 'chat'}.md`;
    await writePrivate(oldDataPath(paths, join('chats', file)), text);
    room -= text.length;
    chats.count++;
    chats.messages += lines.length;
  }
}

export async function writeOldTasks(paths: DataPaths, old: OldDatabase, record: TakeoverRecord): Promise<void> {
  const names = namesIn(old);
  const tasks = old.openTasks();
  const list = tasks.map((task) => taskEntry(task, names)).join('\n') || 'None.';
  await writePrivate(oldDataPath(paths, 'open-tasks.md'), `# Open tasks and to-dos of the old Tamsel\n\n${list}\n`);
  record.tasks = tasks.length;
}

function namesIn(old: OldDatabase): Names {
  return new Map(old.agents().map(({ id, name }) => [id, name])).set(humanId, 'You').set(systemId, 'Tamsel');
}

function chatHead({ id, title, messages, lines }: OldChat): string {
  const kept = lines.length < messages ? ` (the newest ${lines.length} are here)` : '';
  return `# ${title}\n\nOld chat ${id} · ${countOf(messages, 'message')}${kept}.\n`;
}

function chatEntry({ author, kind, body, at }: OldChat['lines'][number], names: Names): string {
  return `**${names.get(author) ?? author}** · ${utcTime(at)}${kind === 'text' ? '' : ` · ${kind}`}\n\n${body.trim()}\n`;
}

function taskEntry({ title, notes, status, owner, parentId, at }: OldTask, names: Names): string {
  const facts = [`**${title || 'Untitled'}**`, status, `for ${names.get(owner) ?? owner}`, `since ${utcTime(at, 10)}`];
  const line = `- ${parentId ? '  ' : ''}${facts.join(' · ')}`;
  return notes.trim() ? `${line}\n  ${brief(notes, 400)}` : line;
}

/** "2025-02-03 09:05"; a stored time that is none must not cost its chat. */
function utcTime(at: number, length = 16): string {
  return new Date(at).toJSON()?.slice(0, length).replace('T', ' ') ?? 'unknown';
}

async function writePrivate(file: string, text: string): Promise<void> {
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  await writeFile(file, text, { mode: 0o600 });
}
