import { existsSync, readdirSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { rewriteReferences } from '../../../common/numbers/rewrite-references.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guarded, type Log } from '../../../machine/log/log.ts';
import { profilesFolder } from '../../browser/sessions/profile-folder.ts';
import { agentsDir } from '../../storage/agent-folder.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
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

  if (!pending.aside) {
    const moves = new Map(pending.ids);
    for (const folder of foldersById(paths)) {
      const names = new Set(readdirSync(folder));
      for (const name of names) {
        const to = moves.get(name);
        // Never over a folder that stays.
        if (to && (moves.has(to) || !names.has(to))) move(join(folder, name), join(folder, to + aside));
      }
    }
    for (const file of files.filter((each) => existsSync(each))) {
      const rewrite = () => {
        const text = readFileSync(file, 'utf8');
        const moved = rewriteReferences(text, moves);
        if (moved !== text) writeFileAtomic(file + aside, moved);
      };
      warned('a file keeps old ids', rewrite, { file });
    }
    kv.set(...place, { ...pending, aside: true } satisfies Pending, 0);
  }
  for (const folder of foldersById(paths)) {
    const moved = readdirSync(folder).filter((name) => name.endsWith(aside));
    for (const name of moved) move(join(folder, name), join(folder, name.slice(0, -aside.length)));
  }
  for (const file of files.filter((each) => existsSync(each + aside)))
    warned('a file keeps old ids', () => renameSync(file + aside, file), { file });
  kv.delete(...place);
}

/** The tabs of chats and agents, and the agents whose job a mailbox is. */
function filesWithIds({ data }: Paths): string[] {
  return [join(data, dataEntries.sideTabs), join(data, dataEntries.connectors, 'mail.json')];
}

function foldersById({ data, workspace }: Paths): string[] {
  const memory = ['agents', 'branches', 'chats'].map((name) => join(data, 'memory', name));
  // Under another agent's id, a profile would give that one the sign-ins.
  const profiles = join(data, profilesFolder);
  return [...new Set([agentsDir(data), agentsDir(workspace), ...memory, profiles])].filter((folder) =>
    existsSync(folder),
  );
}
