import type { Clock } from '../../common/time/clock.ts';
import { dayMs } from '../../common/time/durations.ts';
import { dayAndTime } from '../../common/time/format-time.ts';
import type { Database } from './database.ts';
import { KvStore } from './kv-store.ts';

interface Gap {
  from: number;
  to: number;
}

const place = ['restore', 'gap'] as const;
/** Work that was open in the backup goes on in this time. */
const toldForMs = 14 * dayMs;

/** A backup from a time to come was made while the clock was ahead: its last lines from before tell how old it is at most. */
export function noteGap(db: Database, { from, to }: Gap): void {
  const lastBefore = () => Number(db.get('SELECT max(created_at) AS at FROM messages WHERE created_at <= ?', [to])?.at);
  new KvStore(db).set(...place, { from: from <= to ? from : lastBefore(), to }, to);
}

/** The company that was saved has gone on until then. */
export function lengthenGap(kv: KvStore, to: number): void {
  const gap = kv.get<Gap>(...place);
  if (gap) kv.set(...place, { ...gap, to }, to);
}

/** For agents: they take up what the backup shows as undone, and would send, order and pay for it a second time. */
export function gapLine({ kv, clock }: { kv: KvStore; clock: Clock }, zone: string): string | undefined {
  const gap = kv.get<Gap>(...place);
  const now = clock.now();
  if (!gap || now - gap.to > toldForMs) return undefined;
  const [from, to] = [gap.from, gap.to].map((at) => dayAndTime(at, zone, now));
  return `Our records were restored from a backup: what happened between ${from} and ${to} may be missing from them, my own steps too. Before I send, order, pay, book or post anything for work from before then, I check outside whether it was done already.`;
}

/** What was planned for then may have been done, and nothing here would know. */
export function isInGap({ kv }: { kv: KvStore }, at: number): boolean {
  const gap = kv.get<Gap>(...place);
  return gap !== undefined && at > gap.from && at <= gap.to;
}
