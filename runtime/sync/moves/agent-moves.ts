import type { Agent } from '../../../common/records/agent.ts';
import { parseStamp } from '../../../common/stamps.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { linkRole } from '../../devices/link-role.ts';
import { ipv4Addresses } from '../../devices/listener/own-addresses.ts';
import { ifBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';
import { rearmSchedules } from '../../tasks/schedules/rearm-schedules.ts';
import { dropAgentSessions } from '../../turns/sessions/drop-sessions.ts';
import { AgentLeases } from './agent-leases.ts';
import { answerHandover } from './answer-handover.ts';
import { noteApart } from './came-apart.ts';
import { handOverTarget, homePcs } from './home-pcs.ts';
import { leavePc } from './leave-pc.ts';
import { arrivalLine, keepMoveLine, keepNotes } from './move-lines.ts';
import { WakesRelay } from './wakes-relay.ts';

/** By agent: the PC on which this one last saw it, empty for this PC. A move is noticed however the runtime ended. */
const seenNamespace = 'move.seen';
/** By agent that has come here: the PCs that have not said yet that they are done with it. */
const owedNamespace = 'move.owed';

const handOverMs = 60 * secondMs;
const quitMs = 5 * secondMs;
/** A first link-up may take long; where the agents work is among the first that it tells. */
const linkUpMs = 15 * secondMs;

/** Brings an agent's work along when it moves between PCs, and keeps two of them from running it at once. */
export class AgentMoves {
  readonly relay: WakesRelay;
  readonly leases: AgentLeases;
  readonly #leaving = new Map<string, Promise<void>>();
  /** By agent: how many PCs are being asked about it. */
  readonly #arriving = new Map<string, number>();
  readonly #comingIn = new Set<string>();
  /** The PCs whose link is coming up: they may know that an agent has moved. */
  readonly #linking = new Map<string, unknown>();
  readonly #online = new Set<string>();
  readonly #versions = new Map<string, string>();

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
    hasNetwork = () => Object.values(ipv4Addresses()).flat().length > 0,
  ) {
    this.relay = new WakesRelay(services, (agentId) => this.#leaving.has(agentId));
    this.leases = new AgentLeases(services, this.relay, timers, hasNetwork);
  }

  start(): () => void {
    const { bus, org, devices, log } = this.services;
    devices.register('agents.handover', (params, caller) =>
      answerHandover(this.services, params, caller, (agentId) => this.#leaving.get(agentId)),
    );
    devices.register('sync.wakes', (params, caller) => this.relay.receive(params, caller));
    const follow = (agent: Agent) =>
      guarded(log, 'agent move not followed', () => this.#follow(agent), { agentId: agent.id });
    const stops = [
      bus.on('agent.upserted', follow),
      bus.on('device.upserted', ({ id, kind, self, status }) => {
        if (kind !== 'pc' || self) return;
        if (status !== 'online') this.#went(id);
        else if (!this.#online.has(id)) this.#came(id);
      }),
      this.relay.attach(),
      this.leases.attach(),
    ];
    for (const agent of org.list({ includeArchived: true })) follow(agent);
    return () => {
      for (const stop of stops) stop();
      for (const timer of this.#linking.values()) this.timers.clear(timer);
    };
  }

  /** No turn of the agent may start now: another PC may still be at work for it. */
  holdsTurns(agentId: string): boolean {
    if (this.#arriving.has(agentId)) return true;
    const agent = this.#linking.size > 0 ? this.services.org.get(agentId) : undefined;
    return agent !== undefined && homePcs(this.services, agent).some(({ id }) => this.#linking.has(id));
  }

  /** While an agent moves, whether its reminders fire here; nothing for one that stays. */
  firesFrom(agentId: string): boolean | undefined {
    if (this.#leaving.has(agentId)) return true;
    return this.#comingIn.has(agentId) ? false : undefined;
  }

  /** Its records come first: they may say that an agent has moved. */
  #came(pcId: string): void {
    this.#online.add(pcId);
    if (!ifBuilt(this.services.sync.links) || !this.services.pcs.isOwn(pcId)) return;
    this.#linking.set(
      pcId,
      this.timers.set(() => this.#linkedUp(pcId), linkUpMs),
    );
  }

  #went(pcId: string): void {
    this.#online.delete(pcId);
    this.#linkedUp(pcId);
  }

  /** Both PCs hold what the other had. */
  async steady(pcId: string): Promise<void> {
    const { kv, org, pcs } = this.services;
    const owed = kv.list<string[]>(owedNamespace).filter(({ value }) => value?.includes(pcId));
    const here = owed.filter(({ key }) => org.get(key) && !pcs.agentElsewhere(key));
    const asked = here.map(({ key }) => this.#ask(key, [pcId]));
    this.#linkedUp(pcId);
    await Promise.all([...asked, this.relay.resume(pcId)]);
  }

  /** Before this PC quits: its agents go on on another one. */
  async handOverAll(): Promise<void> {
    const { org, pcs, log } = this.services;
    await guardedAsync(log, 'agents not handed over', async () => {
      for (const agent of org.list()) {
        const target = pcs.agentElsewhere(agent.id) ? undefined : handOverTarget(this.services, agent);
        const move = () => target && org.update(agent.id, { deviceId: target.id });
        guarded(log, 'agent not handed over', move, { agentId: agent.id });
      }
      await this.#atMost(quitMs, Promise.all(this.#leaving.values()));
    });
  }

  #follow(agent: Agent): void {
    const { kv, clock, pcs } = this.services;
    const [was, now] = [kv.get<string>(seenNamespace, agent.id), pcs.agentElsewhere(agent.id) ?? ''];
    const isTold = this.#cameFromElsewhere(agent.id);
    if (was !== now) kv.set(seenNamespace, agent.id, now, clock.now());
    if (was === undefined || was === now) {
      // It may have been away and back meanwhile, and run there.
      if (!now && isTold && was !== undefined) void this.#ask(agent.id, this.#otherHomes(agent));
    } else if (!was) this.#leave(agent, now);
    else if (!now) this.#arrive(agent, was);
    else void this.relay.pass(agent.id);
    if (was !== undefined && was !== now) this.#placeSchedules(agent.id);
  }

  /** Another PC has changed the agent's record since it was looked at here. */
  #cameFromElsewhere(agentId: string): boolean {
    const records = ifBuilt(this.services.sync.records);
    const version = records?.units.get('agents', agentId)?.v ?? '';
    const isNew = this.#versions.has(agentId) && this.#versions.get(agentId) !== version;
    this.#versions.set(agentId, version);
    return isNew && parseStamp(version)?.device !== records?.self()?.device;
  }

  #leave(agent: Agent, to: string): void {
    const { id: agentId } = agent;
    const leave = async () => {
      await guardedAsync(this.services.log, 'move away incomplete', () => leavePc(this.services, agent, to), {
        agentId,
      });
      if (this.#leaving.get(agentId) === left) this.#leaving.delete(agentId);
      this.#placeSchedules(agentId);
      await this.relay.pass(agentId);
    };
    const left: Promise<void> = leave();
    this.#leaving.set(agentId, left);
  }

  #arrive(agent: Agent, from: string): void {
    const { services } = this;
    const { db, pcs, kv, devices, log, clock } = services;
    const pc = pcs.store.get(from);
    const role = pc ? linkRole(pc) : 'ceo';
    const isThere = pc !== undefined && pc.revokedAt === undefined && devices.isOnline(from);
    dropAgentSessions(db, agent.id);
    keepMoveLine(services, agent.id, arrivalLine(services, pc, role === 'ceo' && (isThere || 'away')), 'arrival');
    noteApart(kv, agent.id, !isThere, clock.now());
    if (!isThere) services.sync.ledger.leaveRoom(agent.id);
    this.#comingIn.add(agent.id);
    log.info('agent moved here', { agentId: agent.id, from });
    void this.#ask(agent.id, [...new Set([from, ...this.#otherHomes(agent)])]);
  }

  #otherHomes(agent: Agent): string[] {
    return homePcs(this.services, agent).flatMap(({ id, self }) => (self ? [] : id));
  }

  /** No turn starts before the PCs that can be reached have ended theirs. The others are asked when they return. */
  async #ask(agentId: string, pcIds: string[]): Promise<void> {
    const { kv, clock, devices } = this.services;
    const owed = kv.get<string[]>(owedNamespace, agentId) ?? [];
    kv.set(owedNamespace, agentId, [...new Set([...owed, ...pcIds])], clock.now());
    this.#arriving.set(agentId, (this.#arriving.get(agentId) ?? 0) + 1);
    await Promise.all(pcIds.filter((id) => devices.isOnline(id)).map((id) => this.#askOne(agentId, id)));
    const left = (this.#arriving.get(agentId) ?? 1) - 1;
    if (left > 0) this.#arriving.set(agentId, left);
    else this.#arriving.delete(agentId);
    if (left === 0) this.#arrived(agentId);
  }

  async #askOne(agentId: string, pcId: string): Promise<void> {
    const { kv, clock, devices, db, log } = this.services;
    try {
      const answer = (await devices.call(pcId, 'agents.handover', { agentId }, { timeoutMs: handOverMs })) as {
        ok?: unknown;
        notes?: unknown;
      } | null;
      db.tx(() => {
        keepNotes(this.services, agentId, answer?.notes);
        const owed = (kv.get<string[]>(owedNamespace, agentId) ?? []).filter((id) => id !== pcId);
        if (owed.length > 0) kv.set(owedNamespace, agentId, owed, clock.now());
        else kv.delete(owedNamespace, agentId);
      });
    } catch (error) {
      const why = { agentId, peer: pcId, error: String(error) };
      log.info('hand-over not answered, going on with the record here', why);
    }
  }

  #arrived(agentId: string): void {
    const { services } = this;
    this.#comingIn.delete(agentId);
    this.#placeSchedules(agentId);
    if (services.pcs.agentElsewhere(agentId)) return;
    services.dispatcher.takeUpAll();
    void services.sync.ledger.fetchFor(agentId);
  }

  #placeSchedules(agentId: string): void {
    const { log } = this.services;
    guarded(log, 'schedules not placed', () => rearmSchedules(this.services, agentId), { agentId });
  }

  #linkedUp(pcId: string): void {
    const timer = this.#linking.get(pcId);
    if (!this.#linking.delete(pcId)) return;
    this.timers.clear(timer);
    this.services.dispatcher.takeUpAll();
  }

  #atMost(ms: number, work: Promise<unknown>): Promise<unknown> {
    let timer: unknown;
    const timeUp = new Promise<void>((resolve) => {
      timer = this.timers.set(resolve, ms);
    });
    return Promise.race([work, timeUp]).finally(() => this.timers.clear(timer));
  }
}
