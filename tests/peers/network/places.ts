import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { writeFiles } from '../../support/folder-files.ts';
import type { SyncedPc } from './synced-pc.ts';

/** Where a text stands on a PC, and the word that stands there now. */
interface Found {
  at: string;
  /** Empty where nobody has written yet. */
  word: string;
}

/** One kind of place in which people write words, and what becomes of words that were written apart. */
export interface Place {
  begin?(pc: SyncedPc, word: string): unknown;
  /** Of a text in which these words were written. */
  find(pc: SyncedPc, words: readonly string[]): Found | undefined;
  write(pc: SyncedPc, at: string, word: string): unknown;
  remove?(pc: SyncedPc, at: string): unknown;
  /** Each text that stands in such a place. */
  all(pc: SyncedPc): string[];
  /** Two words that knew nothing of each other both stay, one beside the other. */
  keeps?: 'some' | 'all';
  /** The sync kind, for those that some PC may not know yet. */
  kind?: string;
}

export const companyRoom = 'ch_default_company_room';
/** Works on all PCs, with a home project there. */
export const agentName = 'Kim';

export const agentId = (pc: SyncedPc): string | undefined => {
  const row = pc.runtime.withData((db) => db.get('SELECT id FROM agents WHERE name = ?', [agentName]));
  return row && String(row.id);
};

const lines = rows('messages', 'body', {
  begin: ({ runtime }, body) => runtime.call('messages.send', { conversationId: companyRoom, body }),
  write: ({ runtime }, id, body) => runtime.call('messages.edit', { id, body }),
  remove: ({ runtime }, id) => runtime.call('messages.delete', { id }),
});

const tasks = rows('tasks', 'title', {
  begin: ({ runtime }, title) => runtime.call('tasks.create', { title }),
  write: ({ runtime }, id, title) => runtime.call('tasks.update', { id, patch: { title } }),
  remove: ({ runtime }, id) => runtime.call('tasks.delete', { id }),
});

const chats = rows('conversations', 'title', {
  begin: ({ runtime }, title) => runtime.call('chats.create', { title, agentIds: [] }),
  write: ({ runtime }, id, title) => runtime.call('chats.update', { id, title }),
  remove: ({ runtime }, id) => runtime.call('chats.delete', { id }),
});

const agents = rows('agents', 'role', {
  begin: ({ runtime }, role) => runtime.call('agents.create', { role }),
  write: ({ runtime }, id, role) => runtime.call('agents.update', { id, patch: { role } }),
});

const setting: Place = {
  kind: 'settings',
  find(pc, words) {
    const [text = ''] = setting.all(pc);
    return found('', text, words) ?? { at: '', word: '' };
  },
  write: ({ runtime }, _, company) => runtime.call('settings.update', { profile: { company } }),
  all: ({ data }) => [/"company": "(\w*)"/.exec(readFileSync(join(data, 'settings.json'), 'utf8'))?.[1] ?? ''],
};

/** What the person tells the agent. */
const agentText: Place = {
  kind: 'file',
  keeps: 'some',
  find(pc, words) {
    const id = agentId(pc);
    if (id === undefined) return undefined;
    const path = join(pc.data, 'agents', id, 'HUMAN.md');
    return (existsSync(path) && found(id, readFileSync(path, 'utf8'), words)) || { at: id, word: '' };
  },
  write: ({ runtime }, id, text) => runtime.call('agents.setText', { agentId: id, id: 'human', text }),
  all: (pc) => textsIn(join(pc.data, 'agents'), /HUMAN/),
};

const memory = files('file', ({ data }) => join(data, 'memory/company'));
const pages = files('file', ({ data }) => join(data, 'pages'));
const project = files('home', ({ projects }) => join(projects, 'site'));

export const places: Readonly<Record<string, Place>> = {
  lines,
  tasks,
  chats,
  agents,
  setting,
  agentText,
  memory,
  pages,
  project,
};

function rows(table: string, column: string, steps: Pick<Place, 'begin' | 'write' | 'remove'>): Place {
  return {
    ...steps,
    find: ({ runtime }, words) =>
      runtime.withData((db) =>
        db.get<{ at: string; word: string }>(
          `SELECT id AS at, ${column} AS word FROM ${table} WHERE ${column} IN (${words.map(() => '?')})`,
          [...words],
        ),
      ),
    all: ({ runtime }) =>
      runtime.withData((db) => db.all(`SELECT ${column} AS word FROM ${table}`).map(({ word }) => String(word))),
  };
}

/** Files that somebody edits with a program of their own. */
function files(kind: string, folderOf: (pc: SyncedPc) => string): Place {
  return {
    kind,
    keeps: 'all',
    begin: (pc, word) => writeFiles(folderOf(pc), { [`${word}.md`]: word }),
    find(pc, words) {
      const path = join(folderOf(pc), `${words[0]}.md`);
      return existsSync(path) ? found(path, readFileSync(path, 'utf8'), words) : undefined;
    },
    write: (_, path, word) => existsSync(dirname(path)) && writeFileSync(path, word),
    all: (pc) => textsIn(folderOf(pc), /./),
  };
}

function textsIn(folder: string, name: RegExp): string[] {
  if (!existsSync(folder)) return [];
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
  return entries.flatMap((entry) =>
    entry.isFile() && name.test(entry.name) ? readFileSync(join(entry.parentPath, entry.name), 'utf8') : [],
  );
}

function found(at: string, text: string, words: readonly string[]): Found | undefined {
  const word = words.findLast((each) => text.includes(each));
  return word === undefined ? undefined : { at, word };
}
