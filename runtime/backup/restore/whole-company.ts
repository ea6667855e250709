import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { guarded, type Log } from '../../../machine/log/log.ts';
import { databaseFile } from '../../storage/data-paths.ts';
import { Database, type SqlValue } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { anyClosed } from '../../storage/task-statuses.ts';
import { isObeyed, isSkillPath } from '../../sync/files/data/data-path.ts';
import { type Edits, editsOfBoth, type FileVersion } from '../../sync/files/mirror/file-version.ts';
import type { MirrorEntry } from '../../sync/files/mirror/mirror-entries.ts';
import { mirrorNamespaces } from '../../sync/files/mirror/renumber-edits.ts';
import { isMembersPc } from '../../sync/members/companys-part.ts';
import { noteWholeRestore } from '../../sync/records/whole-restore.ts';
import { placeInBackup } from '../places.ts';
import { movedHere } from './after-restore.ts';
import { keepWithColleagues } from './keep-with-colleagues.ts';

/** No file has it. */
const unknownContent = '0'.repeat(64);

interface PutBack {
  now: number;
  log: Log;
  /** The copy counts as the latest on the person's other PCs. Else what these have changed since returns. */
  whole: boolean;
}

/**
 * Fits the copy of a backup to the company's other PCs. At `previous` lies the data file that it replaces. Whatever the person
 * has chosen for their own PCs, colleagues go on with what they had a part in. Says whether the copy counts as the latest: a
 * company that is new to this PC has none of its other PCs yet.
 */
export function fitToOtherPcs(copy: string, previous: string, { now, log, whole }: PutBack): boolean {
  const db = new Database(databaseFile({ data: copy }));
  try {
    if (new KvStore(db).has(...movedHere)) return false;
    if (whole) makeLatest(db, copy, previous, now);
    // The data file that goes may be damaged.
    if (!isMembersPc(db))
      guarded(log, 'restore: colleagues keep what is gone here', () => keepWithColleagues(db, copy, previous, now));
    return whole;
  } finally {
    db.close();
  }
}

function makeLatest(db: Database, copy: string, previous: string, now: number): void {
  const replaced = new Database(previous, { readonly: true });
  try {
    db.tx(() => {
      noteWholeRestore(db, now, replaced);
      keepDone(db, replaced);
      editFilesAnew(db, replaced, copy);
    });
  } finally {
    replaced.close();
  }
}

/** Agents would begin once more with whatever has been done since, before the other PCs could tell. */
function keepDone(db: Database, replaced: Database): void {
  const ended = `SELECT status, result, completed_at, id, created_at FROM tasks
    WHERE status IN ${anyClosed}`;
  for (const task of replaced.all(ended))
    db.run(
      'UPDATE tasks SET waiting_on = NULL, status = ?, result = ?, completed_at = ? WHERE id = ? AND created_at = ?',
      Object.values(task) as SqlValue[],
    );
}

/**
 * Each file of the backup counts as an edit that has seen all that this PC knew of. What another one wrote without a link
 * stays beside it. How the company is protected, and its apps, are as the later edit has them.
 */
function editFilesAnew(db: Database, replaced: Database, copy: string): void {
  const kv = new KvStore(db);
  const edits = new Map<string, Edits>();
  const marks = new Map<string, Pick<FileVersion, 'lines'>>();
  for (const known of [new KvStore(replaced), kv])
    for (const { key, value } of known.list<MirrorEntry>(mirrorNamespaces.file))
      for (const version of [value?.here, value?.waits])
        if (version) {
          edits.set(key, [edits.get(key) ?? {}, version.vv, version.seenHere ?? {}].reduce(editsOfBoth));
          if (version.lines && !marks.has(key)) marks.set(key, { lines: version.lines });
        }
  for (const [path, vv] of edits) {
    if ((isObeyed(path) && !isSkillPath(path)) || !existsSync(join(copy, placeInBackup(path)))) continue;
    const here = { sha: unknownContent, size: 0, mtime: 0, by: 0, vv, ...marks.get(path) };
    kv.set(mirrorNamespaces.file, path, { here } satisfies MirrorEntry, 0);
  }
}
