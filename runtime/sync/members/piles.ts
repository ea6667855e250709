import { isPersonId } from '../../../common/ids.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import type { Pile } from '../../../common/records/pile.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { type Brought, makeRoom, mayBring } from '../../visibility/bring-limit.ts';
import type { CollectNeeds } from '../kinds/tables/collect.ts';
import { collect } from '../kinds/tables/collect.ts';
import type { SyncPeer } from '../sync-peer.ts';

export type PilesNeeds = CollectNeeds & Pick<Services, 'sync'>;

/** What a member's PC may bring as records. */
export type BroughtRecord = Extract<Brought, 'conversations' | 'tasks' | 'messages'>;

interface Waiting {
  kind: BroughtRecord;
  unit: SyncUnitWire;
  from: SyncPeer;
  bytes: number;
}

/** What a member's PCs left beyond what comes in unasked. It stays on those PCs, which bring it again at each link-up. */
export interface WaitingPile {
  /** In numbers of another time, it would name other records. */
  epoch: number;
  bytes: number;
  waiting: Map<string, Waiting>;
}

/** It stays where it is, which brings it again. */
export class ComesAgain extends Error {}

/** The rest comes again once the owner has seen to these. */
const mostBytes = 16 * mebibyte;
/** By person and record: what the owner did not want. */
const unwanted = 'people.unwanted';
const tagOf = (kind: BroughtRecord, id: string) => `${kind}/${id}`;

/** Whether a new record of that member comes in now. What doesn't waits for the owner's look, and nobody hears of it. */
export function comesInNow(
  services: PilesNeeds,
  personId: string,
  { kind, unit, from }: Pick<Waiting, 'kind' | 'unit' | 'from'>,
): boolean {
  const { piles, records } = services.sync;
  if (!waits(services, personId, kind, unit.id) && mayBring(services, personId, kind)) return true;
  const known = piles.get(personId);
  const pile = known?.epoch === records.epoch ? known : { epoch: records.epoch, bytes: 0, waiting: new Map() };
  const [tag, bytes] = [tagOf(kind, unit.id), JSON.stringify(unit).length];
  const grown = pile.bytes + bytes - (pile.waiting.get(tag)?.bytes ?? 0);
  if (grown > mostBytes) return false;
  pile.bytes = grown;
  pile.waiting.set(tag, { kind, unit, from, bytes });
  piles.set(personId, pile);
  tellSoon(services, undefined);
  return false;
}

const authorColumns = {
  conversations: 'created_by',
  tasks: 'created_by',
  messages: 'author_id',
} as const satisfies Record<BroughtRecord, string>;

/**
 * What a colleague brought to another PC of the company counts here, too, when it comes from there. That of earlier days, which
 * a PC gets at once after a while off, is long over there.
 */
export function countBrought(
  services: Pick<Services, 'kv' | 'clock'>,
  table: string,
  state: JsonObject,
  at: number,
): void {
  if (!Object.hasOwn(authorColumns, table) || services.clock.now() - at >= dayMs) return;
  const kind = table as BroughtRecord;
  const author = asText(state[authorColumns[kind]]);
  // As far as it would have come in here: the owner may have taken in a whole pile there.
  if (isPersonId(author)) mayBring(services, author, kind);
}

/** Another PC of the owner may have taken it in meanwhile. */
export function waits({ sync }: Pick<Services, 'sync'>, personId: string, kind: BroughtRecord, id: string): boolean {
  const { piles, records } = sync;
  const pile = piles.get(personId);
  return pile?.epoch === records.epoch && pile.waiting.has(tagOf(kind, id)) && !records.units.get(kind, id);
}

export function isUnwanted({ kv }: Pick<Services, 'kv'>, personId: string, kind: BroughtRecord, id: string): boolean {
  return kv.has(unwanted, `${personId}/${tagOf(kind, id)}`);
}

/** For the owner. What another of their PCs has taken in meanwhile waits no longer. */
export function listPiles(services: Pick<Services, 'sync' | 'people'>): Pile[] {
  const { people, sync } = services;
  return [...sync.piles].flatMap(([id, { epoch, waiting }]): Pile[] => {
    const colleague = people.repo.get(id);
    if (!colleague || colleague.status === 'revoked' || epoch !== sync.records.epoch) return [];
    const count = (kind: BroughtRecord) => {
      const ids = [...waiting.values()].flatMap((one) => (one.kind === kind ? one.unit.id : []));
      return sync.records.units.missing(kind, ids).length;
    };
    const [chats, tasks, messages] = [count('conversations'), count('tasks'), count('messages')];
    return chats + tasks + messages > 0 ? [{ id, name: colleague.name, chats, tasks, messages }] : [];
  });
}

/** The owner takes a pile in, or has it left where it is for good. */
export async function settlePile(services: PilesNeeds, personId: string, take: boolean): Promise<void> {
  const { clock, db, kv, sync } = services;
  const pile = sync.piles.get(personId);
  sync.piles.delete(personId);
  tellSoon(services, undefined);
  if (pile?.epoch !== sync.records.epoch) return;
  const waiting = [...pile.waiting.values()];
  db.tx(() => {
    for (const { kind, unit } of waiting) {
      if (take) makeRoom(services, personId, kind, 1);
      else kv.set(unwanted, `${personId}/${tagOf(kind, unit.id)}`, true, clock.now());
    }
  });
  if (!take) {
    for (const { unit } of waiting) sync.records.holes.filled(unit, ({ v }) => v === unit.v);
    return;
  }
  const senders = new Map(waiting.map(({ from }) => [from.id, from]));
  for (const sender of senders.values()) {
    const units = waiting.flatMap(({ from, unit }) => (from.id === sender.id ? unit : []));
    await sync.records.apply({ units }, sender);
  }
}

const tellSoon = collect<undefined>('what waits for the owner not told', ({ bus }) => bus.emit('people.piles', {}));
