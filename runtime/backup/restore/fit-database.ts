import { existsSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import type { Log } from '../../../machine/log/log.ts';
import { Database } from '../../storage/database.ts';
import { noteGap } from '../../storage/gap-in-records.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { countOn } from '../../storage/numbers/given-before.ts';
import { stopCopy } from '../../work-stop/stop-copy.ts';
import { carryOverIdentity, forgetIdentity, keepIdentityOfBackup } from './keep-identity.ts';
import { forgetPlace } from './moved-data.ts';

interface Fitting {
  gap: { from: number; to: number };
  isOfThisPc: boolean;
  /** The company that it was made from may go on beside it, with the same plans, bots and mailboxes. */
  isCopy?: boolean;
  log: Log;
}

/**
 * Makes a data file from the past go on as the company of this PC. At `previous` lies the one that it replaces: it knows
 * who has lost access since, and how far the company had counted.
 */
export function fitDatabase(file: string, previous: string, { gap, isOfThisPc, isCopy, log }: Fitting): void {
  const db = new Database(file);
  try {
    // These agents keep their conversations outside of the company, where they have gone on since the backup. Other
    // engines notice that for themselves.
    attempt(() => db.run("DELETE FROM engine_sessions WHERE engine = 'acp'"));
    countOn(db, previous, gap.to);
    forgetPlace(db);
    noteGap(db, gap);
    fitIdentity(db, previous, { isOfThisPc, log });
    if (isCopy) stopCopy(new KvStore(db), gap.to);
  } finally {
    db.close();
  }
}

function fitIdentity(db: Database, previous: string, { isOfThisPc, log }: Pick<Fitting, 'isOfThisPc' | 'log'>): void {
  // With the identity of another PC's backup, two PCs would be one and the same.
  const withoutPrevious = isOfThisPc ? keepIdentityOfBackup : forgetIdentity;
  try {
    if (existsSync(previous)) carryOverIdentity(db, previous);
    else withoutPrevious(db);
  } catch (error) {
    log.warn('restore: keys of this PC not carried over', { error: errorText(error) });
    withoutPrevious(db);
  }
}
