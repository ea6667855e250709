import { randomBytes } from 'node:crypto';
import { asObject, asObjects, asText } from '../../../common/json.ts';
import type { VersionVector } from '../../../common/records/sync-unit.ts';
import { parseStamp, stampSource } from '../../../common/stamps.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { keptByDevice } from '../../storage/sync-units/kept-by-device.ts';
import type { SyncPeer } from '../sync-peer.ts';

/** One start of a PC, and how far its stamps had counted by then. */
interface Start {
  id: string;
  from: number;
}

/** What another PC has heard of this one's starts, and the last stamp that it got from it. */
export interface HeardStarts {
  starts: readonly Start[];
  counted: number;
}

/** Where a PC whose data was set back left what others have heard of it. */
interface Parting {
  /** The last stamp that means the same to all. */
  after: number;
  before: readonly Start[];
}

interface OwnStarts {
  starts: readonly Start[];
  /** Stamps above the first number and up to the second stand for two versions each. */
  twice: readonly (readonly [after: number, last: number])[];
}

const place = ['sync', 'starts'] as const;
const mostKept = 20;

/**
 * Each PC knows its own latest starts, and the others remember them. Data that was set back, by whatever means, lacks a start
 * or begins the next one below a stamp that others have: nothing else tells of it once the versions of that time are replaced.
 */
export class PcStarts {
  readonly #kv: KvStore;
  #own: OwnStarts;

  constructor(private readonly db: Database) {
    this.#kv = new KvStore(db);
    this.#own = this.#kv.get<OwnStarts>(...place) ?? { starts: [], twice: [] };
  }

  get starts(): readonly Start[] {
    return this.#own.starts;
  }

  /** The process starts, and has stamped nothing yet. */
  begin(counter: number): void {
    const { starts, twice } = this.#own;
    // One in which nothing was stamped tells nothing, and the list is short.
    const before = starts.filter(({ from }, at) => at === 0 || from < counter);
    this.#keep({ starts: [...before, newStart(counter)], twice });
  }

  /** Nothing when what the other PC has heard of this one is how it was. */
  partingFrom(heard: HeardStarts): Parting | undefined {
    return partingOf(this.#own.starts, heard);
  }

  /** Nobody has heard of its starts: only how far others hold its versions tells where it parted. */
  partingAt(after: number): Parting {
    return { after, before: this.#own.starts.filter(({ from }, at) => at === 0 || from < after) };
  }

  /** Whatever was made after the parting, up to `last`, others may know as something else. From `counter` on, all is new. */
  goOn({ after, before }: Parting, last: number, counter: number): void {
    const twice = last > after ? [...this.#own.twice, [after, last] as const] : this.#own.twice;
    this.#keep({ starts: [...before, newStart(counter)], twice: twice.slice(-mostKept) });
  }

  isMadeTwice(counter: number): boolean {
    return this.#own.twice.some(([after, last]) => counter > after && counter <= last);
  }

  #keep(own: OwnStarts): void {
    const kept = { ...own, starts: own.starts.slice(-mostKept) };
    this.#kv.set(...place, kept, 0);
    // Others would take a start that was undone for proof that all has its new stamp.
    this.db.afterCommit(() => {
      this.#own = kept;
    });
  }

  heardOf({ device }: SyncPeer): HeardStarts | undefined {
    return this.#kv.get<HeardStarts>(keptByDevice.starts, `${device}`);
  }

  /** That PC tells its starts. As long as it does not know that it was set back, what tells it stays. */
  follow(peer: SyncPeer, told: unknown): void {
    const [starts, heard] = [readStarts(told), this.heardOf(peer)];
    if (starts.length === 0 || (heard && partingOf(starts, heard))) return;
    const isKnown = heard?.starts.some(({ id }) => starts.some((start) => start.id === id));
    this.#kv.set(keptByDevice.starts, `${peer.device}`, { starts, counted: isKnown ? heard?.counted : 0 }, 0);
  }

  /**
   * It has made, and sent here, these versions and whatever it claims. `told`: its starts, when it has gone on from a new one
   * since the link came up. Without that one, its stamps would look like those of data that was set back, at each link.
   */
  counted(peer: SyncPeer, stamps: readonly string[], claim: VersionVector, told: unknown): void {
    if (told !== undefined && this.heardOf(peer)) this.follow(peer, told);
    const heard = this.heardOf(peer);
    if (!heard) return;
    const source = `${peer.user}.${peer.device}`;
    let counted = Math.max(heard.counted, claim[source] ?? 0);
    for (const stamp of stamps)
      if (stampSource(stamp) === source) counted = Math.max(counted, parseStamp(stamp)?.counter ?? 0);
    if (counted > heard.counted) this.#kv.set(keptByDevice.starts, `${peer.device}`, { ...heard, counted }, 0);
  }
}

function newStart(from: number): Start {
  return { id: randomBytes(6).toString('hex'), from };
}

/** Without a common start, the data is from before the first one that was heard of, and what it knows of may all be new. */
function partingOf(starts: readonly Start[], heard: HeardStarts): Parting | undefined {
  const next = starts.findLastIndex(({ id }) => heard.starts.some((start) => start.id === id)) + 1;
  const after = starts[next]?.from;
  return after !== undefined && heard.counted > after ? { after, before: starts.slice(0, next) } : undefined;
}

export function readHeardStarts(value: unknown): HeardStarts | undefined {
  const { starts, counted } = asObject(value);
  return isCount(counted) ? { starts: readStarts(starts), counted } : undefined;
}

function readStarts(value: unknown): Start[] {
  return asObjects(value)
    .slice(-mostKept)
    .flatMap(({ id, from }) => (isCount(from) ? { id: asText(id).slice(0, 20), from } : []));
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
