import type { Agent } from '../../../common/records/agent.ts';
import type { Device, Takeover } from '../../../common/records/device.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import { removeUnfinished } from '../../org/chats/lines/remove-line.ts';
import type { Services } from '../../services.ts';
import { isWorkStopped, nextPc, takesOver } from './home-pcs.ts';
import { backLine, keepMoveLine } from './move-lines.ts';
import { takeUpCutTurns } from './take-up-cut-turns.ts';
import type { WakesRelay } from './wakes-relay.ts';

/** By agent that was taken over: the PC that was away. */
const takenNamespace = 'move.taken';
const lookMs = 15 * secondMs;
/** What was sent to a PC and never confirmed waits so long for it. */
const lostMs = 3 * minuteMs;

/** Takes over the agents whose PC has been away for a while, or was removed, so that their work goes on. */
export class AgentLeases {
  #timer?: unknown;
  /** Nobody is known to be away for longer than this PC has been awake itself. */
  #awakeSince = 0;

  constructor(
    private readonly services: Services,
    private readonly relay: Pick<WakesRelay, 'takeBack'>,
    private readonly timers: Timers,
    /** Without a network the others are not away: this PC is. */
    private readonly isConnected: () => boolean,
  ) {}

  attach(): () => void {
    const { bus, host, clock } = this.services;
    this.#awakeSince = clock.now();
    const stops = [
      bus.on('device.upserted', ({ id, kind, self, status, revokedAt }) => {
        if (kind !== 'pc' || self) return;
        if (revokedAt !== undefined) this.#gone(id);
        else if (status === 'online') this.#back(id);
        this.#arm();
      }),
      bus.on('agent.upserted', ({ deviceId }) => deviceId && this.#arm()),
      host.onPower((event) => {
        if (event === 'resume') this.#awakeSince = clock.now();
      }),
    ];
    this.#arm();
    return () => {
      for (const stop of stops) stop();
      this.timers.clear(this.#timer);
    };
  }

  look(): void {
    const { agents, log, clock } = this.services;
    const away = this.#away();
    const now = clock.now();
    if (this.#awakeSince > now || (away.length > 0 && !this.isConnected())) this.#awakeSince = now;
    for (const pc of [...away, ...this.#removed()]) {
      const awayMs = now - this.#awaySince(pc);
      for (const agent of agents.list().filter(({ deviceId }) => deviceId === pc.id))
        guarded(log, 'takeover not checked', () => this.#check(agent, pc, awayMs), { agentId: agent.id });
      if (awayMs >= lostMs || pc.revokedAt !== undefined)
        guarded(log, 'wakes not taken back', () => this.relay.takeBack(pc.id), { peer: pc.id });
    }
  }

  /** What becomes of the agents of a PC that is away: those that are not named wait for it. */
  takeovers(pcId: string): Takeover[] {
    const pc = this.#away().find(({ id }) => id === pcId);
    if (!pc || isWorkStopped(pc) || !this.isConnected()) return [];
    return this.services.agents.list().flatMap((agent) => {
      const next = agent.deviceId === pcId ? nextPc(this.services, agent) : undefined;
      return next ? { agentId: agent.id, pcId: next.pc.id, at: this.#awaySince(pc) + next.afterMs } : [];
    });
  }

  #awaySince({ revokedAt, lastSeenAt = 0 }: Device): number {
    const now = this.services.clock.now();
    // The clock of the PC that removed it may be ahead, and this one may have been.
    const since = revokedAt === undefined ? (lastSeenAt > now ? 0 : lastSeenAt) : Math.min(revokedAt, now);
    return Math.max(this.#awakeSince, since);
  }

  #away(): Device[] {
    const { pcs, devices } = this.services;
    // One that is linked only for its update works on.
    return pcs.own().filter(({ id }) => !devices.isOnline(id) && !devices.isOutdated(id));
  }

  /** With a removed PC, its agents would be gone for good. */
  #removed(): Device[] {
    const { agents, pcs } = this.services;
    const ids = new Set(agents.list().flatMap(({ deviceId }) => deviceId ?? []));
    return [...ids].flatMap((id) => {
      const pc = pcs.store.get(id);
      // On a member's PC, the company sees to its own.
      return pc?.revokedAt !== undefined && !['employee', 'colleague'].includes(pc.joinedAs ?? '') ? pc : [];
    });
  }

  #arm(): void {
    if (this.#timer !== undefined || this.#away().length + this.#removed().length === 0) return;
    this.#timer = this.timers.set(() => {
      this.#timer = undefined;
      guarded(this.services.log, 'leases not looked at', () => this.look());
      this.#arm();
    }, lookMs);
  }

  #check(agent: Agent, pc: Device, awayMs: number): void {
    const { db, kv, clock, agents, log } = this.services;
    const isRemoved = pc.revokedAt !== undefined;
    if (this.services.workStop.holds('moves') || (!isRemoved && isWorkStopped(pc))) return;
    if (!takesOver(this.services, agent, { awayMs, isRemoved })) return;
    const { id: agentId, homes } = agent;
    const others = homes?.filter((id) => id !== pc.id);
    log.info('agent lease taken', { agentId, from: pc.id });
    db.tx(() => {
      if (!isRemoved) kv.set(takenNamespace, agentId, pc.id, clock.now());
      agents.update(agentId, { deviceId: null, ...(others && { homes: isRemoved ? others : [...others, pc.id] }) });
      if (isRemoved) this.#endWorkOf(pc, agentId);
    });
  }

  /** The PC of agents that were taken over has been removed since. */
  #gone(pcId: string): void {
    const { db, kv, log, pcs } = this.services;
    const pc = pcs.store.get(pcId);
    // Another PC may have its agents by now, and nothing else would remind this one.
    guarded(log, 'wakes not taken back', () => this.relay.takeBack(pcId), { peer: pcId });
    guarded(log, 'lines of a removed PC not ended', () => {
      for (const { key: agentId, value } of kv.list<string>(takenNamespace)) {
        if (value !== pcId || !pc) continue;
        db.tx(() => {
          kv.delete(takenNamespace, agentId);
          this.#endWorkOf(pc, agentId);
        });
      }
    });
  }

  #endWorkOf(pc: Device, agentId: string): void {
    takeUpCutTurns(this.services, agentId, pc);
    removeUnfinished(this.services, agentId);
  }

  /** The agents that were taken over stay. */
  #back(pcId: string): void {
    const { kv, pcs, agents, log } = this.services;
    guarded(log, 'takeover return not noted', () => {
      const pc = pcs.store.get(pcId);
      for (const { key: agentId, value } of kv.list<string>(takenNamespace)) {
        if (value !== pcId || !pc) continue;
        kv.delete(takenNamespace, agentId);
        const isHere = agents.get(agentId) && !pcs.agentElsewhere(agentId);
        if (isHere) keepMoveLine(this.services, agentId, backLine(this.services, pc), 'back');
      }
    });
  }
}
