import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { Worker } from 'node:worker_threads';
import { type Rewriting, rewriteDatabase } from './rewrite-database.ts';

/** `workerFile` is the bundle of `rewrite-worker.ts`. Without one, all who wait for an answer wait for this too. */
export async function wipeDeletedRows(rewriting: Rewriting, workerFile: URL): Promise<void> {
  if (existsSync(workerFile)) await once(new Worker(workerFile, { workerData: rewriting }), 'exit');
  else rewriteDatabase(rewriting);
}
