import { linkRole } from '../../../common/devices/link-role.ts';
import { asObject } from '../../../common/json.ts';
import { raceAbort } from '../../../common/race-abort.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Device, Takeover } from '../../../common/records/device.ts';
import { parseStamp } from '../../../common/stamps.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { ipv4Addresses } from '../../devices/listener/own-addresses.ts';
import type { Services } from '../../services.ts';
import { rearmSchedules } from '../../tasks/schedules/rearm-schedules.ts';
import { removeAnsweredFailures } from '../../turns/answer/answered-failures.ts';
import { sentBy } from '../../turns/ledger/context-item.ts';
import type { Turn } from '../../turns/run/turn.ts';
import { dropAgentSessions } from '../../turns/sessions/drop-sessions.ts';
import { takeUpFarStops, tellFarStops } from '../../work-stop/far-stops.ts';
import { flushAgentFiles } from '../files/pieces/file-piece-servers.ts';
import { bringRecord } from '../members/bring-agent-home.ts';
import { AgentArrivals } from './agent-arrivals.ts';
import { AgentLeases } from './agent-leases.ts';
import { answerHandover } from './answer-handover.ts';
import { noteApart } from './came-apart.ts';
import { CarriedAlong } from './carried-along.ts';
import { handOverTarget, homePcs } from './home-pcs.ts';
import type { ToldLines } from './left-lines.ts';
import { LinkHolds, linkUpMs } from './link-holds.ts';
import { arrivalLine, keepMoveLine, leftNote } from './move-lines.ts';
import { SleptWork } from './slept-work.ts';
import { cutTurns, goOnWithLostTurns, wakeForOlderLines } from './take-up-cut-turns.ts';
import { takeUpReading } from './take-up-reading.ts';
import { WakesRelay } from './wakes-relay.ts';

/** By agent: the PC on which this one last saw it, empty for this PC. A move is noticed however the runtime ended. */
const seenNamespace = 'move.seen';
/** By agent that is on its way here: whether the PC that it comes from was there. */
const comingNamespace = 'move.coming';
/** The agents that have yet to leave this PC. */
const leavingNamespace = 'move.leaving';
const quitMs = 5 * secondMs;
/** Nobody is kept waiting for long by a PC that hangs, only because the agent was renamed on a third one. */
const checkMs = 10 * secondMs;
/** So long after a sleep the others may still tell what they did meanwhile. */
const wakingMs = 2 * minuteMs;
/** Links that come and go hold up no turn for longer. */
const mostHeardMs = 75 * secondMs;
/** A PC that has just joined takes years of history in before it answers. */
const alongMs = 5 * secondMs;

const joinedSql = `SELECT 1 FROM context_items WHERE agent_id = :agentId AND conversation_id = :thread AND ${sentBy} IS NOT NULL
  AND kind IN ('tool', 'assistant') AND rowid > (SELECT min(rowid) FROM context_items WHERE agent_id = :agentId AND run_id = :runId) LIMIT 1`;

/** Longer than a turn gets to come to the end of its step. */
const stopMs = 40 * secondMs;
const flushMs = 20 * secondMs;

/** Brings an agent's work along when it moves between PCs, and keeps two of them from running it at once. */
export class AgentMoves {
  readonly #relay: WakesRelay;
  readonly #along: CarriedAlong;
  readonly #leases: AgentLeases;
  readonly #arrivals: AgentArrivals;
  readonly #links: LinkHolds;
  readonly #slept: SleptWork;
  #wokeAt = Number.NEGATIVE_INFINITY;
  readonly #leaving = new Map<string, Promise<void>>();
  /** By agent: the version of its record that was looked at last. */
  readonly #versions = new Map<string, string>();

  constructor(
    private readonly services: Services,
    timers: Timers = unrefTimers,
    hasNetwork = () => Object.values(ipv4Addresses()).flat().length > 0,
  ) {
    this.#relay = new WakesRelay(services, (agentId) => this.#leaving.has(agentId));
    this.#along = new CarriedAlong(services);
    this.#leases = new AgentLeases(services, { takeBack: (pcId) => this.#takeBack(pcId) }, timers, hasNetwork);
    this.#arrivals = new AgentArrivals(services, (agentId, told) => this.#arrived(agentId, told));
    this.#slept = new SleptWork(services);
    this.#links = new LinkHolds(services, timers, (pcId) => this.#slept.unheard(pcId));
  }

  start(): () => void {
    const { bus, agents, devices, sync, host, log, pcs } = this.services;
    const leaving = (agentId: string) => this.#leaving.get(agentId);
    devices.register('agents.handover', (params, caller) => answerHandover(this.services, params, caller, leaving));
    devices.register('sync.wakes', (params, caller) => {
      if (pcs.isOwnPc(caller)) this.#along.receive(asObject(params).along);
      return this.#relay.receive(params, caller);
    });
    const follow = (agent: Agent) =>
      guarded(log, 'agent move not followed', () => this.#follow(agent), { agentId: agent.id });
    const stops = [
      sync.links.join({ steady: ({ id }) => this.steady(id) }),
      bus.on('agent.upserted', follow),
      bus.on('device.upserted', ({ id, kind, self, status }) => {
        if (kind === 'pc' && !self) this.#links[status === 'online' ? 'came' : 'went'](id);
      }),
      bus.onMany('device.upserted', () => this.#slept.letGo()),
      host.onPower((event) => event === 'resume' && this.woke()),
      this.#relay.attach(),
      this.#leases.attach(),
      () => this.#links.stop(),
    ];
    this.#links.returned();
    this.#slept.letGo();
    for (const agent of agents.list({ includeArchived: true })) {
      this.#note(agent.id);
      follow(agent);
    }
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** Once no agent is on its way: until then, whoever follows one knows it by the id that it has now. */
  async atRest(): Promise<void> {
    await Promise.all([...this.#leaving.values(), this.#arrivals.answered()]);
  }

  /** No turn of the agent may start now: another PC may still be at work for it. */
  holdsTurns(agentId: string): boolean {
    return this.#arrivals.has(agentId) || this.#links.holds(this.services.agents.get(agentId));
  }

  /** This PC has slept: the others may have taken over its agents. */
  woke(): void {
    this.#wokeAt = this.services.clock.now();
    const turns = this.services.turns.activity();
    this.#slept.woke(turns);
    this.#links.returned(turns.map(({ agentId }) => agentId));
  }

  /** Whether another PC took the agent over while this one slept. Waits until the others could say so. */
  async wasTakenOver(agentId: string, signal: AbortSignal): Promise<boolean> {
    const { clock, pcs } = this.services;
    if (Math.abs(clock.now() - this.#wokeAt) > wakingMs) return false;
    const heard = raceAbort(signal, this.#links.free(agentId)).catch(() => {});
    await waitAtMost(mostHeardMs, heard);
    return pcs.agentElsewhere(agentId) !== undefined;
  }

  /** The PC that may have done the work of this turn while this one slept or was off, and has yet to say so. */
  awaits(runId: string): Device | undefined {
    return this.#slept.awaits(runId);
  }

  /** The same for a turn that ends for it: its work waits until that PC is heard. */
  putOff(turn: Turn): Device | undefined {
    return this.#slept.putOff(turn);
  }

  /** Before the turn's first step: whether it goes on with what was cut off as this PC went down, which waits like what slept. */
  takesUpCutWork(turn: Turn): boolean {
    const isCut = this.#slept.isCutWork(turn);
    if (isCut) {
      this.#slept.add(turn.activity);
      this.#links.takesUp(turn.work.agent.id);
    }
    return isCut;
  }

  /** Waits while a PC that comes into reach may have done something for the agent that is not known here. */
  async heardOut(agentId: string, signal: AbortSignal): Promise<void> {
    if (!this.holdsTurns(agentId)) return;
    const settle = async () => {
      while (this.holdsTurns(agentId)) {
        await this.#links.free(agentId);
        await this.#arrivals.answered(agentId);
      }
    };
    const heard = raceAbort(signal, settle()).catch(() => {});
    await waitAtMost(mostHeardMs, heard);
  }

  /** Where and when the agents of a PC that is away go on. */
  takeovers(pcId: string): Takeover[] {
    return this.#leases.takeovers(pcId);
  }

  /** While an agent moves, whether its reminders fire here; nothing for one that stays. */
  firesFrom(agentId: string): boolean | undefined {
    if (this.#leaving.has(agentId)) return true;
    return this.services.kv.has(comingNamespace, agentId) ? false : undefined;
  }

  /** That PC has all that this one had. */
  async steady(pcId: string): Promise<void> {
    // Before the agents there go on.
    void tellFarStops(this.services, pcId);
    await Promise.all([this.#hearOut(pcId), this.#relay.resume(pcId), this.#along.send(pcId)]);
  }

  /** While the two could not see each other, both may have worked for an agent: what was done there comes first. */
  async #hearOut(pcId: string): Promise<void> {
    const { agents, pcs, sync, db, devices } = this.services;
    await waitAtMost(linkUpMs, sync.links.heard(pcId));
    if (!db.isOpen || !devices.isOnline(pcId)) return;
    const here = agents.list().filter(({ id }) => !pcs.agentElsewhere(id));
    const shared = here.filter((agent) => this.#otherHomes(agent).includes(pcId));
    const asked = shared.map(({ id }) => this.#arrivals.ask(id, [pcId]));
    this.#links.heard(pcId);
    await Promise.all(asked);
    this.#slept.heard(pcId);
  }

  /** Before this PC quits: its agents go on on another one. */
  async handOverAll(): Promise<void> {
    const { agents, pcs, log, workStop } = this.services;
    for (const agent of workStop.holds('moves') ? [] : agents.list()) {
      const target = pcs.agentElsewhere(agent.id) ? undefined : handOverTarget(this.services, agent);
      const move = () => target && agents.update(agent.id, { deviceId: target.id });
      guarded(log, 'agent not handed over', move, { agentId: agent.id });
    }
    await waitAtMost(quitMs, Promise.all(this.#leaving.values()));
  }

  #takeBack(pcId: string): void {
    this.#relay.takeBack(pcId);
    this.#along.takeBack(pcId);
  }

  #follow(agent: Agent): void {
    const { kv, clock, pcs } = this.services;
    const now = pcs.agentElsewhere(agent.id) ?? '';
    // An agent that was hired on another PC may have moved here before this one heard of it.
    const was = kv.get<string>(seenNamespace, agent.id) ?? (now === '' ? this.#changedOn(agent.id) : undefined);
    const isFromElsewhere = this.#cameFromElsewhere(agent.id);
    if (was === undefined || was === now) {
      const isCutOff = now === '' && kv.has(comingNamespace, agent.id) && !this.#arrivals.has(agent.id);
      // The runtime ended while the agent came in.
      if (isCutOff) void this.#arrivals.ask(agent.id, this.#otherHomes(agent));
      // It may have been away and back meanwhile, and have begun a turn there.
      else if (was === '' && isFromElsewhere) void this.#arrivals.ask(agent.id, this.#otherHomes(agent), checkMs);
      // The runtime ended before it had left.
      else if (now !== '' && kv.has(leavingNamespace, agent.id) && !this.#leaving.has(agent.id))
        this.#leave(agent, now);
      this.#note(agent.id);
      return;
    }
    const note = () => kv.set(seenNamespace, agent.id, now, clock.now());
    if (was === '') kv.set(leavingNamespace, agent.id, true, clock.now());
    if (now === '') this.#arrive(agent, was, note);
    else note();
    if (was === '') this.#leave(agent, now);
    else if (now === '') void this.#arrivals.ask(agent.id, [...new Set([was, ...this.#otherHomes(agent)])]);
    else {
      this.#along.takeBack(was);
      void this.#relay.pass(agent.id);
    }
    this.#placeSchedules(agent.id);
  }

  /** Where an agent that this PC has not followed yet works now. */
  #note(agentId: string): void {
    const { kv, clock, pcs } = this.services;
    kv.insert(seenNamespace, agentId, pcs.agentElsewhere(agentId) ?? '', clock.now());
  }

  /** The other PC that wrote the agent's record as it is. */
  #changedOn(agentId: string): string | undefined {
    const { sync, numbers } = this.services;
    const { records } = sync;
    const device = parseStamp(records.units.get('agents', agentId)?.v ?? '')?.device;
    return device === undefined || device === records.self()?.device ? undefined : numbers.device(device)?.ref;
  }

  /** Another PC has changed the agent's record since it was looked at here. */
  #cameFromElsewhere(agentId: string): boolean {
    const { records } = this.services.sync;
    const version = records.units.get('agents', agentId)?.v ?? '';
    const isNew = this.#versions.has(agentId) && this.#versions.get(agentId) !== version;
    this.#versions.set(agentId, version);
    return isNew && parseStamp(version)?.device !== records.self()?.device;
  }

  #leave(agent: Agent, to: string): void {
    const { id: agentId } = agent;
    const leave = async () => {
      const end = () => leavePc(this.services, agent, to);
      await guardedAsync(this.services.log, 'move away incomplete', end, { agentId });
      await waitAtMost(alongMs, this.#along.leave(agentId, to));
      // Cut short by the end of this runtime, the next start goes on with it.
      if (!this.services.db.isOpen) return;
      if (this.#leaving.get(agentId) === left) {
        this.#leaving.delete(agentId);
        this.services.kv.delete(leavingNamespace, agentId);
      }
      this.#placeSchedules(agentId);
      await this.#relay.pass(agentId);
    };
    const left: Promise<void> = leave();
    this.#leaving.set(agentId, left);
  }

  /** All at once, or an end of the runtime would leave out the rest. */
  #arrive(agent: Agent, from: string, note: () => void): void {
    const { services } = this;
    const { db, pcs, kv, devices, log, clock } = services;
    const pc = pcs.store.get(from);
    const isThere = pc !== undefined && pc.revokedAt === undefined && devices.isOnline(from);
    const isOwn = !pc || linkRole(pc) === 'ceo';
    const isRemoved = pc?.revokedAt !== undefined;
    const line = arrivalLine(services, pc, isRemoved ? 'removed' : isOwn && (isThere || 'away'));
    db.tx(() => {
      note();
      kv.set(comingNamespace, agent.id, isThere, clock.now());
      dropAgentSessions(db, agent.id);
      keepMoveLine(services, agent.id, line, 'arrival');
      noteApart(kv, agent.id, !isThere && !isRemoved, clock.now());
      if (!isThere) services.sync.ledger.leaveRoom(agent.id);
    });
    log.info('agent moved here', { agentId: agent.id, from });
  }

  #arrived(agentId: string, told: ToldLines): void {
    const { pcs, sync, dispatcher, delivery, log, kv, agents, devices } = this.services;
    const hasRecord = kv.get<boolean>(comingNamespace, agentId);
    const hasMoved = kv.delete(comingNamespace, agentId);
    if (hasMoved) this.#placeSchedules(agentId);
    if (pcs.agentElsewhere(agentId)) return;
    // While the PCs could not see each other, another one may have answered what has only now come here.
    // One that is away may sleep in the middle of an answer: who is written to here answers that line too.
    const away = hasRecord === false ? this.#otherHomes(agents.get(agentId)).filter((id) => !devices.isOnline(id)) : [];
    const read = () => {
      const cutRuns = away.flatMap((id) => cutTurns(this.services, agentId, id).map(({ runId }) => runId));
      takeUpReading(this.services, agentId, { cutRuns, ...told });
    };
    guarded(log, 'an agent that moved reads lines anew', read, { agentId });
    takeUpFarStops(this.services, agentId);
    guarded(log, 'a turn not begun anew', () => beginTurnAnew(this.services, agentId), { agentId });
    guarded(log, 'failures of answered lines not removed', () => removeAnsweredFailures(this.services, agentId), {
      agentId,
    });
    if (hasMoved) {
      // What woke it there may be there still.
      const redeliver = () => {
        delivery.recover(agentId);
        wakeForOlderLines(this.services, agentId);
      };
      if (!hasRecord) guarded(log, 'message redelivery failed', redeliver, { agentId });
      for (const pc of away.flatMap((id) => pcs.store.get(id) ?? []))
        guarded(log, 'lost turns not gone on with', () => goOnWithLostTurns(this.services, agentId, pc), { agentId });
      void sync.ledger.fetchFor(agentId);
    }
    dispatcher.takeUp(agentId);
  }

  #otherHomes(agent: Agent | undefined): string[] {
    if (!agent) return [];
    return homePcs(this.services, agent).flatMap(({ id, self }) => (self ? [] : id));
  }

  #placeSchedules(agentId: string): void {
    const { log } = this.services;
    guarded(log, 'schedules not placed', () => rearmSchedules(this.services, agentId), { agentId });
  }
}

/**
 * While the PCs could not see each other, both worked for the agent. A turn that began here without what was done there would
 * do it once more: it begins anew, with the whole record.
 */
function beginTurnAnew({ turns, db }: Services, agentId: string): void {
  const turn = turns.mainTurn(agentId);
  if (!turn || turn.signal.aborted) return;
  const { runId, thread } = turn;
  if (db.get(joinedSql, { agentId, thread, runId })) void turns.takeWork(turn, 'joined');
}

/** Ends the agent's work here, and sends out all that its next turn needs. */
async function leavePc(services: Services, agent: Agent, to: string): Promise<void> {
  const { turns, sync, log, splits, pcs } = services;
  const { id: agentId } = agent;
  // A turn that moves its own agent, or is in the middle of a step, ends after that step.
  const leaving = turns.leave(agentId, leftNote, turns.mainTurn(agentId)?.runId);
  const isStopped = await waitAtMost(
    stopMs,
    guardedAsync(log, 'turns of a moving agent not ended', () => leaving, { agentId }),
  );
  // What its parts did is none of a member's business, and the firm takes no notes from a member's PC.
  if (pcs.isOwnPc(to)) guarded(log, 'split results not sent along', () => splits.leave(agentId));
  guarded(log, 'home not kept', () => keepHome(services, agentId), { agentId });
  const flush = async () => {
    await sync.links.flush();
    // A member's PC was given nothing of the agent's record before.
    const peer = pcs.isOwnPc(to) ? undefined : sync.records.peer(to);
    if (peer) await bringRecord(services, peer);
  };
  await waitAtMost(flushMs, guardedAsync(log, 'record not flushed', flush, { agentId }));
  await flushAgentFiles(services, agentId);
  log.info('agent moved away', { agentId, to, stopped: isStopped });
}

/** The PC that it worked on stays one of its homes. */
function keepHome({ agents, pcs }: Services, agentId: string): void {
  const [homes, here] = [agents.get(agentId)?.homes, pcs.self()?.id];
  if (homes && here && !homes.includes(here) && pcs.agentElsewhere(agentId))
    agents.update(agentId, { homes: [...homes, here] });
}
