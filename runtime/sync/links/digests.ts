import { createHash } from 'node:crypto';
import { asObject, asText } from '../../../common/json.ts';
import { isTime } from '../../../common/records/read-sync-unit.ts';
import type { SyncUnit } from '../../../common/records/sync-unit.ts';
import { isStamp } from '../../../common/stamps.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import { compareForApply } from '../records/compare-for-apply.ts';
import type { SyncRecords } from '../records/sync-records.ts';
import type { SyncPeer } from '../sync-peer.ts';
import type { KeyRange, Lacking } from './link-up.ts';
import type { SyncLink } from './sync-link.ts';

const maxRanges = 500;
const maxListed = 64;
/** A range of so many is settled by the list of its keys, a larger one is cut into so many. */
const pieces = 16;
const maxKeyLength = 300;
const unitsAtOnce = 5000;

type Listed = Pick<SyncUnit, 'key' | 'h' | 'v' | 'at'>;

interface DigestRange {
  lo: string;
  hi: string | null;
  units: readonly Listed[];
  /** Send the keys instead of the digest. */
  isListed?: boolean;
}

/** Two PCs that hold nearly the same find what differs without sending it all. */
export async function compareByDigests(
  records: SyncRecords,
  link: SyncLink,
  kind: string,
  send: (lacking: Lacking) => Promise<void>,
): Promise<void> {
  const root = { lo: '', hi: null };
  // A device that has none of them says so whatever it is asked.
  const asked = { k: kind, r: [[root.lo, root.hi, '']] };
  const said = asObject(await link.inTurn(() => link.call('sync.digest', asked)));
  if (said.a === 'e') return send({ kind });
  await records.hashed(kind);
  let ranges: DigestRange[] = [{ ...root, units: await unitsIn(records, kind, root) }];
  while (ranges.length > 0) {
    const next: DigestRange[] = [];
    for (; ranges.length > 0; ranges = ranges.slice(maxRanges)) {
      const asked = ranges.slice(0, maxRanges);
      const r = await Promise.all(asked.map(wireOf));
      const answer = await link.inTurn(() => link.call('sync.digest', { k: kind, r }));
      const { a, w } = asObject(answer);
      const wanted = new Set(Array.isArray(w) ? w.map(asText) : []);
      const lacking: (KeyRange & { keys?: ReadonlySet<string> })[] = [];
      for (const [at, range] of asked.entries()) {
        const said = asText(a)[at];
        const { lo, hi, units, isListed } = range;
        const known = said === 's' ? units : said === 'k' ? units.filter(({ key }) => !wanted.has(key)) : [];
        for (const { key, v } of known) link.pending.holds({ kind, key, v });
        if (said === 's') continue;
        if (said === 'd' && units.length > pieces) next.push(...split(range));
        else if (said === 'd') next.push({ ...range, isListed: true });
        else if (said !== 'k' || !isListed) lacking.push({ lo, hi });
        else if (units.some(({ key }) => wanted.has(key))) lacking.push({ lo, hi, keys: wanted });
      }
      for (const { keys, ...range } of joined(lacking)) await send({ kind, range, keys });
    }
    ranges = next;
  }
}

/** Neighbours go out together: the device takes in many records at a time, but one call after the other. */
function joined<Range extends KeyRange & { keys?: unknown }>(ranges: readonly Range[]): Range[] {
  const whole: Range[] = [];
  for (const range of ranges) {
    const last = whole.at(-1);
    if (last && last.hi === range.lo && last.keys === range.keys) last.hi = range.hi;
    else whole.push({ ...range });
  }
  return whole;
}

/** In pauses: there may be hundreds of thousands. */
async function unitsIn({ units }: SyncRecords, kind: string, { lo, hi }: KeyRange): Promise<Listed[]> {
  const found: Listed[] = [];
  for (;;) {
    const page = units.inRange(kind, { lo: found.at(-1)?.key ?? lo, hi }, unitsAtOnce);
    for (const unit of page) found.push(unit);
    if (page.length < unitsAtOnce) return found;
    await nextRound();
  }
}

async function wireOf({ lo, hi, units, isListed }: DigestRange): Promise<unknown[]> {
  const list = units.map(({ key, h, v, at }) => [key, h, v, at]);
  return [lo, hi, await digestOf(units), ...(isListed ? [list] : [])];
}

function split({ lo, hi, units }: DigestRange): DigestRange[] {
  const size = Math.ceil(units.length / pieces);
  const parts: DigestRange[] = [];
  for (let at = 0; at < units.length; at += size) {
    const part = units.slice(at, at + size);
    const isLast = at + size >= units.length;
    parts.push({ lo: parts.at(-1)?.hi ?? lo, hi: isLast ? hi : (part.at(-1)?.key ?? hi), units: part });
  }
  return parts;
}

async function digestOf(units: readonly Pick<SyncUnit, 'key' | 'h'>[]): Promise<string> {
  const hash = createHash('sha1');
  for (let at = 0; at < units.length; at += unitsAtOnce) {
    if (at > 0) await nextRound();
    const lines = units.slice(at, at + unitsAtOnce).map(({ key, h }) => `${key}\t${h}\n`);
    hash.update(lines.join(''));
  }
  return hash.digest('hex');
}

/** "s": the same here, "d": it differs, "k": `w` names what is wanted of the listed keys, "e": send all. */
export async function answerDigests(
  services: Pick<Services, 'sync' | 'numbers'>,
  params: unknown,
  from: SyncPeer,
  mayCompare: boolean,
): Promise<{ a: string; w: string[] }> {
  const { k, r } = asObject(params);
  const { records } = services.sync;
  const kind = typeof k === 'string' && mayCompare ? records.kind(k)?.name : undefined;
  const wanted: string[] = [];
  const letterOf = async (range: unknown): Promise<string> => {
    const [lo, hi, digest, list]: unknown[] = Array.isArray(range) ? range : [];
    const isRange = typeof lo === 'string' && (hi === null || typeof hi === 'string') && typeof digest === 'string';
    if (kind === undefined || !isRange) return 'e';
    if (list !== undefined) {
      if (!Array.isArray(list) || list.length > maxListed) return 'e';
      wanted.push(...list.flatMap((entry) => wantedKey(services, kind, entry, from) ?? []));
      return 'k';
    }
    if (records.units.inRange(kind, { lo, hi }, 1).length === 0) return 'e';
    if (digest === '') return 'd';
    await records.hashed(kind);
    const units = await unitsIn(records, kind, { lo, hi });
    return (await digestOf(units)) === digest ? 's' : 'd';
  };
  const ranges: unknown[] = Array.isArray(r) ? r.slice(0, maxRanges) : [];
  let a = '';
  for (const range of ranges) a += await letterOf(range);
  return { a, w: wanted };
}

function wantedKey(
  { sync, numbers }: Pick<Services, 'sync' | 'numbers'>,
  kind: string,
  entry: unknown,
  from: SyncPeer,
): string | undefined {
  const { records } = sync;
  const [key, h, v, at]: unknown[] = Array.isArray(entry) ? entry : [];
  if (typeof key !== 'string' || key.length < 1 || key.length > maxKeyLength) return undefined;
  if (typeof h !== 'string' || typeof v !== 'string' || !isStamp(v) || !isTime(at)) return key;
  const local = records.units.get(kind, key);
  const isNewer = !local || compareForApply(numbers, { v, at }, local) > 0;
  if (isNewer && local?.h !== h) return key;
  // The same words under a later stamp: the others have to hear of it too.
  if (isNewer && local) records.adopt({ ...local, v, at }, from);
  records.holes.filled({ k: kind, id: key }, () => true);
  return undefined;
}
