import { dropUndefined } from '../../common/columns.ts';
import { OstrelError } from '../../common/errors.ts';
import { humanId, systemId } from '../../common/ids.ts';
import type { WorkState } from '../../common/records/work-state.ts';
import { dropLeftStop, dropLeftStops, leftStopAt } from '../../machine/companies/left-stop.ts';
import { guarded, guardedAsync } from '../../machine/log/log.ts';
import { overruledRemover, removedPlace } from '../devices/company/own-removal.ts';
import type { Services } from '../services.ts';
import { lengthenGap } from '../storage/gap-in-records.ts';
import { isMembersPc } from '../sync/members/companys-part.ts';
import { type Stop, stopKinds } from '../turns/journal/why-ended.ts';
import { type AgentWork, agentWork } from './agent-work.ts';
import { endCommands } from './end-commands.ts';
import type { EndStoppedWorkNeeds } from './end-stopped-work.ts';
import { endBegunWork } from './end-stopped-work.ts';
import { OwnPcs } from './own-pcs.ts';
import type { Press } from './press.ts';
import { stopPlace } from './stop-copy.ts';

type Needs = EndStoppedWorkNeeds &
  Pick<
    Services,
    | 'paths'
    | 'host'
    | 'identity'
    | 'bus'
    | 'numbers'
    | 'sync'
    | 'supervisor'
    | 'engines'
    | 'devices'
    | 'dispatcher'
    | 'workStop'
    | 'computer'
    | 'calls'
  >;

/** Why a step is refused meanwhile. */
export const workStopped = stopKinds.allWork.text;
const byPerson = {
  by: humanId,
  kind: 'allWork',
  logged: 'all agent work stopped by the person',
} as const;
const byRemoval = {
  by: systemId,
  kind: 'pcRemoved',
  logged: 'all agent work stopped: this PC was removed from the company',
} as const;
/** When Resume was last pressed: a Stop from before it, told later by another PC, is over. */
const resumedPlace = ['work', 'resumed'] as const;
/** The person left the company by themselves. */
const byPersonPlace = ['work', 'byPerson'] as const;
/** The company has yet to hear that this PC left it. */
const untoldPlace = ['work', 'untold'] as const;

type StopOfAll = Pick<WorkState, 'at' | 'stoppedFrom' | 'stoppedRuns' | 'copy'>;

/**
 * The person's emergency stop of all agent work, on all their PCs: of Stop and Resume, the later press holds everywhere. It
 * outlasts a restart. For a PC that was removed from the company it lasts until that lets it in again; on a member's, only
 * the company's agents end.
 */
export class WorkStopSwitch {
  #stop?: StopOfAll;
  #resumedAt = 0;
  /** How much of what lies here a removal has closed. */
  #removed?: 'all' | "company's part";
  #isBack = false;
  /** Grows with each change here. The page takes no state that is older than the one it has. */
  #at: number;
  #announced?: string;
  #untilStop = new AbortController();
  readonly #pcs: OwnPcs;

  constructor(private readonly services: Needs) {
    this.#at = services.clock.now();
    this.#pcs = new OwnPcs(services, {
      last: () => this.#lastPress(),
      take: (press) => this.#take(press),
      changed: () => this.#announce(),
    });
  }

  get stopped(): boolean {
    return this.#stop !== undefined || this.isClosed;
  }

  /** The company was opened from a backup, and nobody has said yet that it is to go on beside the one that was saved. */
  get isCopy(): boolean {
    return this.#stop?.copy === true;
  }

  /** The company goes on without this PC. */
  get isRemoved(): boolean {
    return this.#removed !== undefined;
  }

  /** It left by itself while nobody could be told, so its links go on until the company has heard of it. */
  get isUntold(): boolean {
    return this.isRemoved && this.services.kv.has(...untoldPlace);
  }

  /** All that lies here is the company's: its person reads and exports it. On a member's PC, their own things go on. */
  get isClosed(): boolean {
    return this.#removed === 'all';
  }

  /** Whether work of this kind may neither begin nor go on now. */
  holds(work: AgentWork): boolean {
    // No other PC would hear where an agent is.
    return this.stopped || (work === 'moves' && this.isRemoved);
  }

  /** For work that goes on by itself: aborted once the person stops it. */
  untilStop(_work: AgentWork): AbortSignal {
    return this.#untilStop.signal;
  }

  /** Before the dispatcher starts. */
  restore(): void {
    const { kv, bus, identity, paths } = this.services;
    this.#stop = kv.get<StopOfAll>(...stopPlace);
    this.#resumedAt = kv.get<number>(...resumedPlace) ?? 0;
    const leftAt = leftStopAt(paths.data);
    if (leftAt !== undefined) {
      // All that this PC has heard of was before. On the person's others, they may have pressed Resume since.
      this.#stop = { ...this.#stop, at: Math.max(this.#lastPress().at + 1, leftAt) };
      kv.set(...stopPlace, this.#stop, this.#stop.at);
    }
    dropLeftStop(paths.data);
    if (kv.get(...removedPlace) === identity.fingerprint) this.#removed = this.#closedByRemoval();
    this.#at = Math.max(this.#at, this.#stop?.at ?? 0);
    if (this.stopped) this.#untilStop.abort(stopError(byPerson.kind));
    bus.on('agent.activity', () => this.#announce());
  }

  /** Once the other PCs can be heard. Gives what ends that. */
  start(): () => void {
    // A kill may have come between the Stop and the end of what it was to end.
    if (this.stopped) void guardedAsync(this.services.log, 'left commands not ended', () => endCommands(this.services));
    return this.#pcs.attach();
  }

  current(): WorkState {
    const { dispatcher, turns, kv } = this.services;
    const unreached = this.#stop && !this.isRemoved ? this.#pcs.unreached() : [];
    const remover = this.isClosed && !this.#isBack ? overruledRemover(this.services) : undefined;
    return {
      stopped: this.stopped,
      ...this.#stop,
      ...(this.isRemoved && (this.isClosed ? { removed: true } : { left: true })),
      ...(this.isRemoved && kv.has(...byPersonPlace) && { byPerson: true }),
      ...(remover && { overrules: remover.name }),
      ...(this.#isBack && { isBack: true }),
      ...(unreached.length > 0 && { unreached }),
      at: this.#at,
      working: turns.activity().length > 0 || dispatcher.holdsWork(),
    };
  }

  /**
   * `from`: the name of the device that asked, when it is not this PC. Pressed again, it tries the PCs it didn't reach, and is
   * later than a Resume that this PC has yet to hear of.
   */
  async stop(from?: string): Promise<WorkState> {
    if (this.isClosed) return this.current();
    const at = this.#pressedAt();
    const ending = this.#stop ? this.#keepTime(at) : this.#end(byPerson, { at, from });
    await Promise.all([ending, this.#pcs.tell()]);
    return this.#announce();
  }

  async resume(from?: string): Promise<WorkState> {
    if (this.isClosed)
      throw new OstrelError('conflict', `${stopKinds.pcRemoved.text} Its agents work on the other PCs.`);
    if (!this.#stop) return this.current();
    this.#lift({ at: this.#pressedAt(), from });
    await this.#pcs.tell();
    return this.current();
  }

  /** Others do the work of its agents now, so it must not go on here as well. */
  async remove({ isUntold = false, byPerson = false } = {}): Promise<void> {
    const { kv, identity, clock } = this.services;
    // The company may have answered the goodbye by a removal already.
    if (byPerson) kv.set(...byPersonPlace, true, clock.now());
    if (isUntold) kv.set(...untoldPlace, true, clock.now());
    else kv.delete(...untoldPlace);
    if (this.isRemoved) {
      if (byPerson) this.#changed();
      return;
    }
    this.#removed = this.#closedByRemoval();
    const ending = this.isClosed ? this.#end(byRemoval, { at: this.#pressedAt() }) : this.#changed();
    kv.set(...removedPlace, identity.fingerprint, this.#at);
    await ending;
  }

  /** The company has let this PC in again. What works for it begins with the next start. */
  forgetRemoval(): void {
    const { kv, db } = this.services;
    kv.delete(...removedPlace);
    kv.delete(...untoldPlace);
    kv.delete(...byPersonPlace);
    kv.delete(...stopPlace);
    kv.delete(...resumedPlace);
    db.afterCommit(() => {
      this.#isBack = true;
      this.#changed();
    });
  }

  /** This PC has become one of a company's: what was resumed here before says nothing of the others' Stop. */
  joined(): void {
    this.#resumedAt = 0;
    this.services.kv.delete(...resumedPlace);
  }

  #closedByRemoval(): 'all' | "company's part" {
    return isMembersPc(this.services.db) ? "company's part" : 'all';
  }

  async #end(
    { by, kind, logged }: typeof byPerson | typeof byRemoval,
    { at, from }: Omit<Press, 'stopped'>,
  ): Promise<void> {
    const { services } = this;
    const { turns, db, kv, log } = services;
    const runs = turns.activity().length;
    this.#stop = dropUndefined({ at, stoppedFrom: from, stoppedRuns: runs });
    this.#untilStop.abort(stopError(kind));
    // All of it is told first: a disk that is full must not keep it running.
    const { commands, ...others } = agentWork;
    const end = (ending: (typeof agentWork)[AgentWork]) =>
      guardedAsync(log, 'agent work not ended', async () => ending(services, { by, at, kind }));
    const endings = Object.values(others).map(end);
    // Split work hears of it by the event, before the end of one part starts the next.
    this.#changed();
    try {
      kv.set(...stopPlace, this.#stop, at);
    } finally {
      log.info(logged, { runs, from: from ?? 'this PC' });
      // Somebody in a fright pulls the plug, too. What keeps the disk busy may be a command that is yet to end.
      const kept = guardedAsync(log, 'the stop is not on the disk yet', () => db.onDisk());
      await Promise.all(endings);
      await end(commands);
      this.#announce();
      await kept;
    }
  }

  #lift({ at, from }: Omit<Press, 'stopped'>): void {
    const { dispatcher, kv, log, host, paths } = this.services;
    // What was due meanwhile, the other company has sent.
    if (this.#stop?.copy) lengthenGap(kv, at);
    // Nothing has begun since the Stop, but other PCs may have sent on what they had begun before it.
    guarded(log, 'begun work not ended', () => endBegunWork(this.services));
    kv.set(...resumedPlace, at, at);
    kv.delete(...stopPlace);
    this.#resumedAt = at;
    this.#stop = undefined;
    this.#untilStop = new AbortController();
    log.info('agent work resumed by the person', { from: from ?? 'this PC' });
    guarded(log, 'stop of sleeping companies not lifted', () => {
      dropLeftStop(paths.data);
      dropLeftStops(host.app);
    });
    dispatcher.takeUpAll();
    this.#changed();
  }

  /** Of another PC of the person. */
  #take({ stopped, at, from }: Press): void {
    const last = this.#lastPress();
    const isLater = at > last.at || (at === last.at && stopped && !last.stopped);
    if (!isLater || this.isRemoved) return;
    if (stopped && !this.#stop)
      void guardedAsync(this.services.log, 'agent work not ended', () => this.#end(byPerson, { at, from }));
    else if (!stopped && this.#stop) this.#lift({ at, from });
    else this.#keepTime(at);
  }

  /** It stands as it did, by a later press. */
  #keepTime(at: number): void {
    const { kv, log } = this.services;
    guarded(log, 'press of Stop or Resume not kept', () => {
      if (this.#stop) kv.set(...stopPlace, Object.assign(this.#stop, { at }), at);
      else kv.set(...resumedPlace, (this.#resumedAt = at), at);
    });
  }

  #lastPress(): Press {
    const { at = this.#resumedAt, stoppedFrom } = this.#stop ?? {};
    return dropUndefined({ stopped: this.#stop !== undefined, at, from: stoppedFrom });
  }

  /** Later than all presses that this PC has heard of, however the clocks of the PCs differ. */
  #pressedAt(): number {
    return Math.max(this.#lastPress().at + 1, this.services.clock.now());
  }

  #changed(): void {
    this.#at = Math.max(this.#at + 1, this.services.clock.now());
    this.#announce();
  }

  #announce(): WorkState {
    const state = this.current();
    const text = JSON.stringify(state);
    if (text !== this.#announced) this.services.bus.emit('work.state', state);
    this.#announced = text;
    return state;
  }
}

function stopError(kind: Stop['kind']): OstrelError {
  return new OstrelError('cancelled', stopKinds[kind].text);
}
