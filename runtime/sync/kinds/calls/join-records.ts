import { withStopsOf } from '../../../../common/calls/join-stops.ts';
import { heldSince } from '../../../../common/calls/record-devices.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import type { CallRecord, CallShare } from '../../../../common/records/call.ts';
import type { CompanyPcs } from '../../../devices/company-pcs.ts';
import { knows } from '../../../devices/known-since.ts';

/**
 * Another PC's version of a call has come. Of two that took it, the later one holds it. What goes on in the call, that PC
 * knows better; only a ring is answered or declined on any. And of what each PC did for it, nothing gets lost.
 */
export function joinRecords(here: CallRecord, came: CallRecord, pcs: Pick<CompanyPcs, 'self' | 'store'>): CallRecord {
  const self = pcs.self()?.id;
  const rings = here.ring !== undefined && here.ring.answeredAt === undefined;
  const laterMs = heldSince(here) - heldSince(came);
  const isOurs = laterMs === 0 ? self !== undefined && here.pc === self && came.pc === self && !rings : laterMs > 0;
  const shares = new Map((came.byPc ?? []).map((share) => [share.pc, share]));
  for (const share of here.byPc ?? []) shares.set(share.pc, joinShares(shares.get(share.pc), share));
  const [kept, other] = isOurs ? [here, came] : [came, here];
  // An older version would answer what was added to its record with that record, again and again.
  const record = knows(pcs.store.get(kept.pc ?? ''), 'joinedStops') ? withStopsOf(other, kept) : kept;
  return dropUndefined({ ...record, byPc: shares.size > 0 ? [...shares.values()] : undefined });
}

/** They only ever grow, but for what is left to the next holder. */
function joinShares(came: CallShare | undefined, here: CallShare): CallShare {
  if (!came) return here;
  const read = new Map(came.read?.map(({ id, at }) => [id, at]));
  for (const { id, at } of here.read ?? []) read.set(id, Math.max(at, read.get(id) ?? 0));
  const costs = [came, here].flatMap(({ costUsd }) => costUsd ?? []);
  const joined: { [Part in keyof Required<CallShare>]: CallShare[Part] } = {
    pc: came.pc,
    costUsd: costs.length > 0 ? Math.max(...costs) : undefined,
    read: read.size > 0 ? Array.from(read, ([id, at]) => ({ id, at })) : undefined,
    left: joinLeft(came.left, here.left),
  };
  return dropUndefined<CallShare>(joined);
}

function joinLeft(came: CallShare['left'], here: CallShare['left']): CallShare['left'] {
  if (!came || !here) return came ?? here;
  if (came.since !== here.since) return came.since > here.since ? came : here;
  return { ...came, lines: [...new Set([...came.lines, ...here.lines])] };
}
