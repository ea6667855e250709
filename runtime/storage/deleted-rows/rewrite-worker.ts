// The thread in which a database is written anew: a large one takes seconds. It is bundled by itself.

import { workerData } from 'node:worker_threads';
import { rewriteDatabase } from './rewrite-database.ts';

rewriteDatabase(workerData);
