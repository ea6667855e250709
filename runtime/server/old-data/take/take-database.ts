import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { errorText } from '../../../../common/errors.ts';
import { humanId, systemId } from '../../../../common/ids.ts';
import { isPlainObject } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { brief, countOf, firstChars, firstLine } from '../../../../common/text/cut-text.ts';
import { foldText } from '../../../../common/text/fold-text.ts';
import { slugOf } from '../../../../common/text/slug.ts';
import { readJsonFile } from '../../../../machine/files/read-json-file.ts';
import type { Services } from '../../../services.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { type DataPaths, databaseFile } from '../../../storage/data-paths.ts';
import { type OldAgent, oldDataPath, type TakeoverRecord } from '../../../storage/takeover-record.ts';
import { type OldChat, OldDatabase, type OldTask } from './old-database.ts';
import { takeSecrets } from './take-secrets.ts';
import { subfolders, walkFiles } from './walk-files.ts';

const linesPerChat = 2000;
const maxChatChars = 50 * mebibyte;

/** Lists the old agents, writes chats and open tasks as readable files, and takes the secrets. */
export async function takeDatabase(services: Services, record: TakeoverRecord): Promise<void> {
  const { source } = record;
  record.agents = await agentFolders(join(source, dataEntries.agents));
  const old = await OldDatabase.open(source, services.paths.temp).catch((error: unknown) => {
    if (!existsSync(databaseFile({ data: source }))) return;
    record.database = 'unreadable';
    record.problem = problemText(error);
  });
  if (!old) return;

  record.database = 'read';
  // Each on its own: a damaged table of messages must not cost the secrets.
  const steps = [
    () => (record.schema ??= old.schema() || undefined),
    () => (record.agents = withFolders(old, record.agents)),
    () => writeOldChats(services.paths, old, record),
    () => writeOldTasks(services.paths, old, record),
    () => takeSecrets(services, old, record),
  ];
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      record.problem ??= problemText(error);
      services.log.warn('old database only partly read', { error: errorText(error) });
    }
  }
  await old.close();
}

async function writeOldChats(paths: DataPaths, old: OldDatabase, { chats }: TakeoverRecord): Promise<void> {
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

async function writeOldTasks(paths: DataPaths, old: OldDatabase, record: TakeoverRecord): Promise<void> {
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

type Names = Map<string, string>;

async function agentFolders(root: string): Promise<OldAgent[]> {
  const agents: OldAgent[] = [];
  for (const folder of await subfolders(root)) {
    const inside = (name: string) => join(root, folder, name);
    const manifest = readJsonFile(inside('agent.json'));
    const label = isPlainObject(manifest) && typeof manifest.label === 'string' ? manifest.label.trim() : '';
    const { files } = await walkFiles(inside('skills'));
    agents.push({
      name: label || folder,
      folder,
      system: existsSync(inside('SYSTEM.md')),
      human: existsSync(inside('HUMAN.md')),
      skills: files.filter((file) => basename(file) === 'SKILL.md').length,
    });
  }
  return agents;
}

function withFolders(old: OldDatabase, folders: OldAgent[]): OldAgent[] {
  const rows = old.agents();
  return [
    ...rows.map(({ id, ...agent }) => ({ ...folders.find(({ folder }) => folder === id), ...agent })),
    ...folders.filter(({ folder }) => !rows.some(({ id }) => id === folder)),
  ];
}

function problemText(error: unknown): string {
  return firstChars(firstLine(errorText(error)), 200);
}
