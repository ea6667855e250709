import { indexText } from '../../../common/text/unparted-words.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';

const indexes = { messages_fts: ['text'], tasks_fts: ['text'], media_fts: ['name', 'description', 'tags'] };
const rowsAtOnce = 20;
/** Raised whenever `indexText` gives other words: it begins anew then. */
const fold = 1;

interface Progress {
  fold: number;
  /** Index by index, the lowest row that is done. */
  done: Record<string, number>;
}

type Needs = Pick<Services, 'db' | 'kv' | 'clock' | 'log'>;

/** Brings what the search indexes hold from earlier versions into today's form: once, in the background, the newest first. */
export function renewIndexes(services: Needs): void {
  void guardedAsync(services.log, 'search indexes not renewed', () => renew(services));
}

async function renew({ db, kv, clock }: Needs): Promise<void> {
  const stored = kv.get<Progress>('search', 'renewed');
  const done = stored?.fold === fold ? stored.done : {};
  for (const [index, columns] of Object.entries(indexes)) {
    while (done[index] !== 0) {
      await nextRound();
      if (!db.isOpen) return;
      db.tx(() => {
        done[index] = renewSome(db, index, columns, done[index] ?? Number.MAX_SAFE_INTEGER);
        kv.set('search', 'renewed', { fold, done }, clock.now());
      });
    }
  }
}

/** Gives the lowest row that it saw, or 0 at the end. */
function renewSome(db: Needs['db'], index: string, columns: string[], below: number): number {
  const sql = `SELECT rowid, ${columns.join(', ')} FROM ${index} WHERE rowid < ? ORDER BY rowid DESC LIMIT ${rowsAtOnce}`;
  const rows = db.all(sql, [below]);
  for (const row of rows) {
    const texts = columns.map((column) => String(row[column] ?? ''));
    const renewed = texts.map(indexText);
    if (renewed.every((text, place) => text === texts[place])) continue;
    const assigned = columns.map((column) => `${column} = ?`).join(', ');
    db.run(`UPDATE ${index} SET ${assigned} WHERE rowid = ?`, [...renewed, Number(row.rowid)]);
  }
  return rows.length < rowsAtOnce ? 0 : Number(rows.at(-1)?.rowid);
}
