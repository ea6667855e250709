import { asObject } from '../../../common/json.ts';
import type { SyncUnit, VersionVector } from '../../../common/records/sync-unit.ts';
import { restsOn } from '../../devices/company/company-rights.ts';
import type { Services } from '../../services.ts';
import { namesFiles } from '../kinds/sync-kind.ts';
import { phoneForm } from '../members/phone-facts.ts';
import { bothKeepCompany, readHeldVersions } from '../records/claims.ts';
import { deviceNumberOf, vectorHolds } from '../records/read-wire.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { compareByDigests } from './digests.ts';
import type { LinkRetry } from './link-retry.ts';
import type { NumbersExchange } from './numbers-exchange.ts';
import type { PendingUnits } from './pending-units.ts';
import type { SeenGossip } from './seen-gossip.ts';
import { type Batch, nextBatch, type Sending, sendBatch, sendUnits } from './send-units.ts';
import type { SyncLink } from './sync-link.ts';

const pageSize = 1000;
/** More first stamps than these are compared by digests. */
const fewUnits = 16;

export interface LinkingUp extends Sending {
  services: Sending['services'] & Pick<Services, 'db' | 'pcs' | 'numbers'>;
  numbers: NumbersExchange;
  gossip: SeenGossip;
  retry: LinkRetry;
  /** The device has all records, and only files are still to go. */
  opened(link: SyncLink): void;
  /** The device has nothing that this one lacks. */
  toldAll(link: SyncLink): void;
  /** What that device may be told that this one has sent. */
  claimFor(peer: SyncPeer): VersionVector;
}

export interface KeyRange {
  lo: string;
  hi: string | null;
}

export interface Lacking {
  kind: string;
  range?: KeyRange;
  keys?: ReadonlySet<string>;
}

/** Gives the device all that it lacks. Says whether it had nothing yet. */
export async function linkUp(up: LinkingUp, link: SyncLink, { refresh }: { refresh: boolean }): Promise<boolean> {
  const { services, gossip } = up;
  const { records } = services.sync;
  link.step = 'stamping';
  await records.stamped();
  let held = records.vector();
  await records.stampRecords();
  let claim = up.claimFor(link.peer);
  const stampedOutside = records.stampOutside({ refresh });

  link.step = 'lists';
  await link.inTurn(async () => {
    const options = { signal: link.ended.signal };
    const ask = (ours: unknown) => up.retry.whileAsking(link, () => link.call('sync.lists', ours, options));
    await up.numbers.ask(link.peer, ask);
    if (!link.followNumbers()) return;
    held = records.vector();
    claim = up.claimFor(link.peer);
  });

  link.step = 'have';
  await link.inTurn(async () => {
    const own = { seen: records.vector(), all: records.seen.all(), ...records.lastOf(link.peer), form: phoneForm };
    link.toldStarts = own.starts;
    records.toDisk();
    const { seen, all, inOrder, ...told } = asObject(await link.call('sync.have', own));
    link.theirs = readHeldVersions(records, seen, link.peer);
    link.takesInOrder = inOrder === true;
    gossip.heard(link.peer, link.theirs, told);
    gossip.merge(link.peer, all);
    // It may never say so: it claims only what is news.
    const here = records.vector();
    if (Object.entries(link.theirs).every(([source, counter]) => (here[source] ?? 0) >= counter)) up.toldAll(link);
  });
  await stampedOutside;

  const isFresh = Object.keys(link.theirs).every((source) => isWith(services, link.peer, deviceNumberOf(source)));
  const pairedAt = services.pcs.store.get(link.peer.id)?.pairedAt ?? Number.POSITIVE_INFINITY;
  const isHistory = ({ v, at }: SyncUnit) => isFresh && at <= pairedAt && (at === 0 || vectorHolds(held, v));
  for (const kind of isFresh ? readsFirst(records.kinds) : records.kinds.map(({ name }) => name)) {
    link.step = `units ${kind}`;
    if (namesFiles(records.kind(kind))) up.opened(link);
    const nth = records.units.lacking(kind, link.theirs, undefined, fewUnits + 1)[fewUnits];
    const send = (lacking: Lacking) => sendLacking(up, link, lacking, isHistory);
    if (nth?.at === 0 && bothKeepCompany(services, records.self(), link.peer))
      await compareByDigests(records, link, kind, send);
    else await send({ kind });
  }

  link.step = 'claim';
  await link.inTurn(() => sendUnits(up, link, [], { claim }));
  return isFresh;
}

/** A new PC learns how far each chat is read before it gets the lines. */
function readsFirst(kinds: readonly { name: string }[]): string[] {
  const names = kinds.flatMap(({ name }) => (name === 'reads' ? [] : name));
  const at = names.indexOf('messages');
  return at < 0 ? kinds.map(({ name }) => name) : names.toSpliced(at, 0, 'reads');
}

/** Whether it is that device, or one that came with it, such as the phone of a PC that has just joined. */
function isWith({ numbers }: Pick<Services, 'numbers'>, { device }: SyncPeer, n: number): boolean {
  const other = numbers.device(n);
  return n === device || (other !== undefined && restsOn(numbers, other, device));
}

/**
 * Users and devices that were listed while the link comes up. They go before all that may carry their numbers: the other PC
 * may have given the same ones, and then refuses.
 */
export function newlyListed(pending: PendingUnits): SyncUnit[] {
  return pending.of(['users', 'devices']);
}

/** What the device lacks, page after page. While it stores one, the next is read. */
async function sendLacking(
  up: LinkingUp,
  link: SyncLink,
  { kind, range, keys }: Lacking,
  isFirst: (unit: SyncUnit) => boolean,
): Promise<void> {
  const { services } = up;
  const { db } = services;
  const { records } = services.sync;
  const areAlike = bothKeepCompany(services, records.self(), link.peer);
  const inTurn = namesFiles(records.kind(kind)) ? link.inFileTurn : link.inTurn;
  let after: SyncUnit | undefined;
  const read = () => {
    records.settle();
    const page = records.units.lacking(kind, link.theirs, after, pageSize, range);
    return { page, units: page.filter(({ key }) => keys?.has(key) !== false), readAt: db.writes };
  };
  let next: (ReturnType<typeof read> & { ready: Batch }) | undefined;
  do {
    await inTurn.call(link, async () => {
      // A record that has changed since follows by itself, but others may be hidden from a member by now.
      const { page, units, ...how } = next && (areAlike || next.readAt === db.writes) ? next : read();
      next = undefined;
      after = page.at(-1);
      const listed = newlyListed(link.pending);
      for (const unit of [...listed, ...units]) link.pending.holds(unit);
      if (listed.length > 0) await sendUnits(up, link, listed);
      const meanwhile = async (isAll: boolean) => {
        if (!after || records.kind(kind)?.isOutside) return;
        const following = read();
        const ready = await nextBatch(up, link, following.units, { isFirst, ...following });
        next = { ...following, ready };
        // Nothing may keep it back any more, and nothing has to go before it.
        const isNext = isAll && areAlike && newlyListed(link.pending).length === 0;
        if (!isNext || !link.takesInOrder || ready.wires.length === 0) return;
        for (const unit of following.units.slice(0, ready.passed)) link.pending.holds(unit);
        ready.answer = sendBatch(up, link, ready);
      };
      await sendUnits(up, link, units, { isFirst, meanwhile, ...how });
    });
  } while (after);
}
