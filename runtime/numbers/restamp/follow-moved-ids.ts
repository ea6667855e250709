import { existsSync, readdirSync, renameSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { rewriteReferences } from '../../../common/numbers/rewrite-references.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guarded, type Log } from '../../../machine/log/log.ts';
import { isSealed, sealed, sealFor } from '../../memory/folder/note-seal.ts';
import { isOldNote, keepOldNote } from '../../memory/folder/seal-old-notes.ts';
import { agentFiles, agentsDir } from '../../storage/agent-folder.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { profilesFolder } from '../../storage/profile-folder.ts';
import type { Moves } from '../merge/numbering-result.ts';

type Paths = Pick<DataPaths, 'data' | 'workspace'>;

interface Pending {
  ids: Moves<string>;
  /** Everything has stepped aside. */
  aside?: true;
}

const place = ['numbers', 'moved-ids'] as const;
const aside = '.moving';

/** Belongs into the transaction that moves the ids: a crash after it then leaves nothing behind under an old one. */
export function noteMovedIds(db: Database, ids: Moves<string>, now: number): void {
  if (ids.length > 0) new KvStore(db).set(...place, { ids } satisfies Pending, now);
}

/**
 * Lets the folders that are named after ids follow, and the files that name some. Everything first steps aside under its new
 * name, so that two ids may swap and a cut can be carried on at the next start.
 */
export function followMovedIds(db: Database, paths: Paths, log: Log): void {
  const kv = new KvStore(db);
  const pending = kv.get<Pending>(...place);
  if (!pending) return;
  const files = filesWithIds(paths);
  const warned = (message: string, step: () => void, fields = {}) => guarded(log, `numbers: ${message}`, step, fields);
  const move = (from: string, to: string) =>
    warned('an agent folder did not move with its id', () => renameSync(from, to), { from, to });

  const rewrite = (file: string, moves: ReadonlyMap<string, string>) =>
    warned(
      'a file keeps old ids',
      () => {
        const text = readFileSync(file, 'utf8');
        const moved = rewriting(paths, file)(text, moves);
        if (moved === text) return;
        if (isOldNote({ kv }, sealFor(text))) keepOldNote({ kv }, moved, 0);
        const { atime, mtime } = statSync(file);
        writeFileAtomic(file + aside, moved);
        // A note that is newer than it says counts as written by hand.
        utimesSync(file + aside, atime, mtime);
      },
      { file },
    );

  if (!pending.aside) {
    const moves = new Map(pending.ids);
    // Before their folders move: those that have are done.
    for (const file of movingFiles(paths)) rewrite(file, moves);
    for (const folder of foldersById(paths)) {
      const names = new Set(readdirSync(folder));
      for (const name of names) {
        const to = moves.get(name);
        // Never over a folder that stays.
        if (to && (moves.has(to) || !names.has(to))) move(join(folder, name), join(folder, to + aside));
      }
    }
    for (const file of files.filter((each) => existsSync(each))) rewrite(file, moves);
    kv.set(...place, { ...pending, aside: true } satisfies Pending, 0);
  }
  for (const folder of foldersById(paths)) {
    const moved = readdirSync(folder).filter((name) => name.endsWith(aside));
    for (const name of moved) move(join(folder, name), join(folder, name.slice(0, -aside.length)));
  }
  for (const file of [...files, ...movingFiles(paths)].filter((each) => existsSync(each + aside)))
    warned('a file keeps old ids', () => renameSync(file + aside, file), { file });
  kv.delete(...place);
}

/** The tabs of chats and agents, the agents whose job a mailbox is, and the apps. */
function filesWithIds(paths: Paths): string[] {
  const { data } = paths;
  return [join(data, dataEntries.sideTabs), join(data, dataEntries.connectors, 'mail.json'), appsFile(paths)];
}

function appsFile({ data }: Paths): string {
  return join(data, dataEntries.connectors, 'mcp.json');
}

/** An app may be a program that an agent has made in its folder. All else there that looks like an id is a version. */
function inPaths(text: string, moves: ReadonlyMap<string, string>): string {
  return text.replace(/(?<=\bagents(?:\/|\\{1,2}))\d+\.\d+\.\d+(?=[/\\"])/g, (id) => moves.get(id) ?? id);
}

function rewriting(paths: Paths, file: string): (text: string, moves: ReadonlyMap<string, string>) => string {
  if (file === appsFile(paths)) return inPaths;
  return file.endsWith('.md') ? inSource : rewriteReferences;
}

/** Where a note came from decides who may hear of it. Its own words stay. */
function inSource(text: string, moves: ReadonlyMap<string, string>): string {
  const head = /^---\r?\n[\s\S]*?\n---/.exec(text)?.[0] ?? '';
  const moved = head.replace(/^source: .*$/m, (line) => rewriteReferences(line, moves)) + text.slice(head.length);
  return moved !== text && isSealed(text) ? sealed(moved) : moved;
}

/** Their folders may move, too. */
function movingFiles(paths: Paths): string[] {
  const memory = join(paths.data, 'memory');
  const notes = existsSync(memory) ? readdirSync(memory, { recursive: true, encoding: 'utf8' }) : [];
  return [...manifests(paths), ...notes.filter((name) => name.endsWith('.md')).map((name) => join(memory, name))];
}

/** An agent's home project may lie in its own folder of the workspace. */
function manifests({ data }: Paths): string[] {
  const agents = agentsDir(data);
  if (!existsSync(agents)) return [];
  const names = readdirSync(agents).filter((name) => !name.endsWith(aside));
  return names.map((name) => join(agents, name, agentFiles.manifest)).filter((file) => existsSync(file));
}

function foldersById({ data, workspace }: Paths): string[] {
  const memory = ['agents', 'branches', 'chats'].map((name) => join(data, 'memory', name));
  // Under another agent's id, a profile would give that one the sign-ins.
  const profiles = join(data, profilesFolder);
  return [...new Set([agentsDir(data), agentsDir(workspace), ...memory, profiles])].filter((folder) =>
    existsSync(folder),
  );
}
