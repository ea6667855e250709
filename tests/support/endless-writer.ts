// Writes pairs of rows into the data folder given as its argument until it is killed, and prints each one's number
// once it is committed. A second argument names the bundle of the thread that puts the log away.
import { openDataFile } from '../../runtime/storage/data-file/open-data-file.ts';
import { databaseFile } from '../../runtime/storage/data-paths.ts';
import { KvStore } from '../../runtime/storage/kv-store.ts';
import { startLogThread } from '../../runtime/storage/log-thread/log-thread.ts';
import { markSharedChanges } from '../../runtime/sync/records/mark-shared-changes.ts';
import { memoryLog } from './memory-log.ts';

const [dataDir = '', workerFile = ''] = process.argv.slice(2);
const db = openDataFile({
  file: databaseFile({ data: dataDir }),
  dataDir,
  version: '1.0.0',
  now: Date.now,
  log: memoryLog(),
  markChanges: markSharedChanges,
});
startLogThread(db, workerFile);
const kv = new KvStore(db);

for (let n = kv.list('first').length + 1; ; n++) {
  db.tx(() => {
    kv.set('first', String(n), 'x'.repeat(9000), n);
    kv.set('second', String(n), n, n);
  });
  // Whoever reads this may be busy.
  await new Promise((resolve) => process.stdout.write(`${n}\n`, resolve));
}
