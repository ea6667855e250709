/**
 * Fails on what is made and that the product never uses: a value which a file exports, such as a job that nobody begins, a
 * method that nobody calls, a setting that nobody reads. Tests don't count. It goes by names, so another thing of the same
 * name hides one.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { chatSettings } from '../common/records/chat-columns.ts';
import { migrateSchema } from '../runtime/storage/data-file/migrate-schema.ts';
import { Database } from '../runtime/storage/database.ts';
import type { KeyDefinition } from '../runtime/storage/settings/registry/definitions.ts';
import { settingsRegistry } from '../runtime/storage/settings/registry/registry.ts';
import { projectDir } from './folders.ts';
import { projectFiles } from './project-files.ts';

/** What others alone use. */
const forOthers = {
  'scripts, and agents with `ot`': `abilities.status agents.org agents.voices calendar.add
    calendar.google calendar.microsoft calendar.move calendar.remove media.delete media.uses
    spaces.archive spend.list system.install system.resources tasks.create todos.speechLanguage voice.planLogin`,
  phones: 'phone.forget phone.log phone.pcs phone.ui phone.uiPiece phoneUse.attach',
  'outside agents': 'external.mention',
  'older versions': `budget_exceeded agents.based_on agents.status_note engine_sessions.compacted_at
    engine_sessions.folded_at knowledge.embedding_profile media.loudness_partial media.measured_at media.peak_db media.rms_db`,
};

/** There tsc asks for each setting of a chat, so that they name also those which have no effect. */
const namesChatSettings = /\/(?:chat-settings-field|own-in-chat|chat-setting-words|update-chat)\.ts$/;

const folders = ['app', 'common', 'desktop', 'machine', 'meet', 'runtime'];
const files = projectFiles(...folders).filter(
  (file) => /(?<!\.test|\.test-support|\.d)\.tsx?$/.test(file) && !/\/(?:fake|demo)\//.test(file),
);
const comments = /^\s*(?:\/\/|\/?\*).*$/gm;
/** Methods by which `ot` does the same as a tool. */
const sameByOt = /byOt: \[[^\]]*\]/g;
const texts = new Map(
  files.map((file) => {
    const text = readFileSync(join(projectDir, file), 'utf8');
    return [file, text.replace(comments, '').replace(sameByOt, '')] as const;
  }),
);

const timesNamed = new Map<string, number>();
for (const text of texts.values())
  for (const [word] of text.matchAll(/[\w$]+/g)) timesNamed.set(word, (timesNamed.get(word) ?? 0) + 1);

const exported = /^export (?:async )?(?:function\*?|const|class) (\w+)/gm;
const ofClass = /^ {2}(?:(?:async|get|static) )*\*?([a-z]\w*)\(.*\{$/gm;
const problems = [...texts].flatMap(([file, text]) =>
  [...text.matchAll(exported), ...text.matchAll(ofClass)].flatMap(([, name = '']) =>
    timesNamed.get(name) === 1 ? `${file}: nothing in the product uses ${name}. Use it, or take it out.` : [],
  ),
);

const methods = files
  .filter((file) => file.startsWith('common/methods/'))
  .flatMap((file) => namesIn(file, /^ {2}'(\w+\.[\w.]+)': \w/gm));
const events = namesIn('common/events.ts', /^ {2}'?([\w.]+)'?: /gm);
/** By what would be said of it, what there is, and whether a file uses it. */
const used: [
  what: string,
  names: readonly string[],
  isUsedIn: (name: string, file: string, text: string) => boolean,
][] = [
  [
    'calls the method',
    methods,
    (name, file, text) => !/^(?:common\/methods|runtime\/rpc)\//.test(file) && text.includes(`'${name}'`),
  ],
  [
    'tells of the event',
    events,
    (name, file, text) => !file.startsWith('app/') && /\bemit/.test(text) && text.includes(`'${name}'`),
  ],
  [
    'hears of the event',
    events,
    (name, file, text) =>
      file.startsWith('app/') ? text.includes(`'${name}'`) : new RegExp(`\\bon\\w*\\([^()]*'${name}'`).test(text),
  ],
  [
    'says the error',
    namesIn('common/errors.ts', /^ {2}'(\w+)',$/gm),
    (name, file, text) => file !== 'common/errors.ts' && text.includes(`'${name}'`),
  ],
  [
    'reads the chat setting',
    Object.keys(chatSettings),
    (name, file, text) => !isTable(file) && !namesChatSettings.test(file) && hasWord(text, name),
  ],
  [
    'uses the column',
    columns(),
    (name, file, text) => {
      const column = name.replace(/^.*\./, '');
      const field = column.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase());
      return !isTable(file) && hasWord(text, `(?:${column}|${field})`);
    },
  ],
];
const others = new Set(Object.values(forOthers).flatMap((names) => names.split(/\s+/)));
for (const [what, names, isUsedIn] of used) {
  const unused = names.filter((name) => ![...texts].some(([file, text]) => isUsedIn(name, file, text)));
  for (const name of unused)
    if (!others.delete(name))
      problems.push(`Nothing ${what} ${name}. Use it, take it out, or say in forOthers who does.`);
}
for (const name of others) problems.push(`${name} is used here, or gone: take it out of forOthers.`);

/** Where settings are defined and changed. */
const isAboutSettings = /^(?:common|runtime\/storage|app\/ui)\/settings\//;
const readers = [...texts].filter(([file]) => !isAboutSettings.test(file)).map(([, text]) => text);
for (const { key, keys } of settingsRegistry) problems.push(...unread(key, keys));

if (problems.length > 0) {
  console.error(problems.join('\n'));
  process.exitCode = 1;
}

function unread(place: string, keys: readonly KeyDefinition[]): string[] {
  return keys.flatMap(({ key, keys: inner }) => {
    const path = `${place}.${key}`;
    if (inner) return unread(path, inner);
    return readers.some((text) => isReadIn(text, path))
      ? []
      : `Nothing reads the setting ${path}. Use it, or take it out.`;
  });
}

/** Many things are called "mode" or "count": there, what the setting belongs to is named, too. */
function isReadIn(text: string, path: string): boolean {
  const [key = '', parent = ''] = path.split('.').reverse();
  const isOwnName = /[A-Z]/.test(key);
  return new RegExp(`\\b${key}\\b`).test(text) && (isOwnName || text.toLowerCase().includes(parent.toLowerCase()));
}

function namesIn(file: string, pattern: RegExp): string[] {
  return [...(texts.get(file) ?? '').matchAll(pattern)].map(([, name = '']) => name);
}

function columns(): string[] {
  const db = new Database(':memory:');
  migrateSchema(db);
  const found = db.all(`SELECT tables.name || '.' || columns.name AS name FROM sqlite_master AS tables
    JOIN pragma_table_info(tables.name) AS columns WHERE tables.type = 'table' AND tables.name NOT GLOB '*_fts*'`);
  db.close();
  return found.map(({ name }) => String(name));
}

/** It says of each column what it is, and uses none. */
function isTable(file: string): boolean {
  return /\/data-file\/|-columns\.ts$|\/shared-tables\.ts$/.test(file);
}

function hasWord(text: string, word: string): boolean {
  return new RegExp(`\\b${word}\\b`).test(text);
}
