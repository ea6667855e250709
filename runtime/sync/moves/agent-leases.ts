import type { Agent } from '../../../common/records/agent.ts';
import type { Device } from '../../../common/records/device.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { takeoverChoice } from './home-pcs.ts';
import { backLine, keepMoveLine } from './move-lines.ts';
import type { WakesRelay } from './wakes-relay.ts';

/** By agent that was taken over: the PC that was away. */
const takenNamespace = 'move.taken';
const lookMs = 15 * secondMs;
/** What was sent to a PC and never confirmed waits so long for it. */
const lostMs = 3 * minuteMs;

/** Takes over the agents whose PC has been away for a while, so that their work goes on. */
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
      bus.on('device.upserted', ({ id, kind, self, status }) => {
        if (kind !== 'pc' || self) return;
        if (status === 'online') this.#back(id);
        this.#arm();
      }),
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
    const { org, log, clock } = this.services;
    const away = this.#away();
    if (away.length > 0 && !this.isConnected()) this.#awakeSince = clock.now();
    for (const pc of away) {
      const awayMs = clock.now() - Math.max(this.#awakeSince, pc.lastSeenAt ?? 0);
      const agents = org.list().filter(({ deviceId }) => deviceId === pc.id);
      for (const agent of agents)
        guarded(log, 'takeover not checked', () => this.#check(agent, pc, awayMs), { agentId: agent.id });
      if (awayMs >= lostMs) guarded(log, 'wakes not taken back', () => this.relay.takeBack(pc.id), { peer: pc.id });
    }
  }

  #away(): Device[] {
    const { pcs, devices } = this.services;
    // One that is linked only for its update works on.
    return pcs.own().filter(({ id }) => !devices.isOnline(id) && !devices.isOutdated(id));
  }

  #arm(): void {
    if (this.#timer !== undefined || this.#away().length === 0) return;
    this.#timer = this.timers.set(() => {
      this.#timer = undefined;
      guarded(this.services.log, 'leases not looked at', () => this.look());
      this.#arm();
    }, lookMs);
  }

  #check(agent: Agent, pc: Device, awayMs: number): void {
    const { db, kv, clock, org, log } = this.services;
    if (takeoverChoice(this.services, agent, awayMs) !== 'now') return;
    const { id: agentId, homes } = agent;
    log.info('agent lease taken', { agentId, from: pc.id });
    db.tx(() => {
      kv.set(takenNamespace, agentId, pc.id, clock.now());
      org.update(agentId, { deviceId: null, ...(homes && { homes: [...new Set([...homes, pc.id])] }) });
    });
  }

  /** The agents that were taken over stay. */
  #back(pcId: string): void {
    const { kv, pcs, org, log } = this.services;
    guarded(log, 'takeover return not noted', () => {
      const pc = pcs.store.get(pcId);
      for (const { key: agentId, value } of kv.list<string>(takenNamespace)) {
        if (value !== pcId || !pc) continue;
        kv.delete(takenNamespace, agentId);
        const isHere = org.get(agentId) && !pcs.agentElsewhere(agentId);
        if (isHere) keepMoveLine(this.services, agentId, backLine(this.services, pc), 'back');
      }
    });
  }
}
