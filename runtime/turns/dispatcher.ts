import type { HeldWork } from '../../common/records/activity.ts';
import { minuteMs, secondMs } from '../../common/time/durations.ts';
import { unrefTimers } from '../../common/time/timers.ts';
import { waitAtMost } from '../../common/time/wait-at-most.ts';
import { guarded } from '../../machine/log/log.ts';
import { pickQuietLines } from '../org/delivery/quiet/pick-quiet-lines.ts';
import type { Services } from '../services.ts';
import type { WakeChange } from '../tasks/wakes/wake-queue.ts';
import { maxIdleReturns } from '../tasks/wakes/wake-returns.ts';
import { whoHearsOfTrouble } from '../visibility/who-hears-of-trouble.ts';
import { colleaguesIn } from '../visibility/whose-words.ts';
import { dueWakes } from './dispatch/claim-work.ts';
import { Lanes } from './dispatch/lanes.ts';
import { PartLanes, type PartStart } from './dispatch/part-lanes.ts';
import { followPauses } from './follow-pauses.ts';
import { scrubbedPreview } from './journal/scrubbed-preview.ts';
import { isRetryNote } from './retry-note.ts';
import type { Turn } from './run/turn.ts';

const quietDelayMs = 2 * minuteMs;
/** So long changing ids waits for agents that are on their way to other PCs. */
const movesMs = 15 * secondMs;

/** Turns due wakes into turns. Once they run, `services.turns` is the way to them. */
export class Dispatcher {
  readonly #lanes: Lanes;
  readonly #partLanes: PartLanes;
  readonly #holds = new LaneHolds((agentId) => this.#takeUp([agentId]));
  /** Absent while it is stopped. */
  #subscriptions?: (() => void)[];
  /** How many steps wait for the turns to end. */
  #pauses = 0;

  constructor(private readonly services: Services) {
    const mayWork = (agentId: string) =>
      !!this.#subscriptions &&
      this.#pauses === 0 &&
      !this.#holds.has(agentId) &&
      !services.sync.moves.holdsTurns(agentId);
    const mayStart = (agentId: string) => mayWork(agentId) && !services.workStop.holds('turns');
    const mayStartPart = (agentId: string) => mayWork(agentId) && !services.workStop.holds('parts');
    this.#lanes = new Lanes(services, services.turns, mayStart);
    this.#partLanes = new PartLanes(services, services.turns.runner, mayStartPart);
    services.turns.runner.onEnd((turn) => this.#onEnd(turn));
  }

  start(): void {
    const { scheduler, bus, turns } = this.services;
    if (this.#subscriptions) return;
    const retryHeld = () => queueMicrotask(() => this.retryHeld());
    this.#subscriptions = [
      scheduler.onDueWakes((agentIds) => {
        for (const agentId of agentIds) turns.makeWay(agentId);
        this.#lanes.pump(agentIds);
      }),
      followPauses(this.services),
      this.services.wakes.onChange((change) => tellStuck(this.services, change)),
      bus.on('agent.upserted', ({ id }) => queueMicrotask(() => this.#lookAgain([id]))),
      bus.on('run.item', (item) => turns.runner.find(({ runId }) => runId === item.runId)?.showStep(item)),
      bus.on('ids.moved', () => {
        turns.nextChat.clear();
        turns.left.showAnew();
        queueMicrotask(() => this.takeUpAll());
      }),
      bus.on('account.upserted', retryHeld),
      bus.on('models.updated', retryHeld),
      bus.on('settings.updated', retryHeld),
    ];
    guarded(this.services.log, 'lost background commands not told', () => turns.left.tellLost());
    this.takeUpAll();
  }

  /** Cuts the live turns off; their work goes on at the next start. */
  async stop(): Promise<void> {
    for (const unsubscribe of this.#subscriptions ?? []) unsubscribe();
    this.#subscriptions = undefined;
    const runIds = await this.#cutTurns();
    if (runIds.length > 0) this.services.kv.set('system', 'shutdownRuns', runIds, this.services.clock.now());
  }

  /** Runs a step that changes ids while no turn holds any. The turns that run are cut off, and their work begins anew. */
  async betweenTurns<T>(step: () => T | Promise<T>): Promise<T> {
    this.#pauses++;
    try {
      await this.#cutTurns('The ids of records changed while this run was under way.');
      await waitAtMost(movesMs, this.services.sync.moves.atRest());
      // A live call would go on in whatever chat has its id then.
      this.services.calls.log.leaveAll();
      return await this.services.browsers.closedDuring(async () => {
        this.services.turns.runner.idsMoved++;
        return step();
      });
    } finally {
      this.#pauses--;
      this.takeUpAll();
    }
  }

  /** Looks for the agent's due work and quiet lines. */
  takeUp(agentId: string): void {
    if (this.#subscriptions) this.#takeUp([agentId]);
  }

  /** Looks for everybody's due work and quiet lines. */
  takeUpAll(): void {
    if (this.#subscriptions) this.#takeUp(this.services.agents.list().map(({ id }) => id));
  }

  /** Routes the held work again. */
  retryHeld(): void {
    this.#lookAgain(this.#lanes.held.agentIds);
  }

  heldWork(agentId: string): HeldWork | undefined {
    return this.#lanes.held.get(agentId);
  }

  holdsWork(): boolean {
    return this.#lanes.held.agentIds.some((agentId) => this.heldWork(agentId));
  }

  /** No new turn starts for the agent until the key is released or its time has passed. */
  hold(agentId: string, key: string, ms: number): void {
    this.#holds.hold(agentId, key, ms);
  }

  release(agentId: string, key: string): boolean {
    return this.#holds.release(agentId, key);
  }

  /** Lets an agent with nothing to do pick up its quiet lines. */
  idle(agentId: string, delayMs = 0): void {
    const { services } = this;
    const isIdle = () => this.#lanes.freeAgent(agentId) && dueWakes(services, agentId).length === 0;
    const pickUp = () => isIdle() && pickQuietLines(services, agentId, delayMs);
    guarded(services.log, 'quiet pickup failed', pickUp, { agentId });
  }

  quietArrived(agentIds: readonly string[]): void {
    for (const agentId of agentIds) this.idle(agentId, quietDelayMs);
  }

  /** Whether parts of this agent may start at all now. */
  startsParts(agentId: string): boolean {
    return this.#partLanes.mayStartFor(agentId);
  }

  startSplit({ agentId, splitId }: { agentId: string; splitId: string }): Promise<PartStart> {
    return this.#partLanes.start(agentId, splitId);
  }

  /** Gives the ids of the runs that it ended. */
  async #cutTurns(why?: string): Promise<string[]> {
    this.#lanes.held.liftAll();
    const { live } = this.services.turns.runner;
    const runIds = [...live.keys()].map(({ runId }) => runId);
    for (const turn of live.keys()) turn.cutOff('shutdown', why);
    await Promise.all(live.values());
    return runIds;
  }

  #takeUp(agentIds: readonly string[]): void {
    this.#lookAgain(agentIds);
    this.quietArrived(agentIds);
  }

  #lookAgain(agentIds: readonly string[]): void {
    this.#lanes.pump(agentIds);
    this.services.splits.pump();
  }

  #onEnd({ work: { agent } }: Turn): void {
    this.#lookAgain([...this.#lanes.held.agentIdsFor('crowded'), agent.id]);
    if (this.#subscriptions) this.idle(agent.id);
  }
}

/** The keys by which others keep an agent from starting turns. Each runs out by itself. */
class LaneHolds {
  readonly #timers = new Map<string, Map<string, unknown>>();

  constructor(private readonly onFree: (agentId: string) => void) {}

  has(agentId: string): boolean {
    return this.#timers.has(agentId);
  }

  hold(agentId: string, key: string, ms: number): void {
    const timers = this.#timers.get(agentId) ?? new Map<string, unknown>();
    unrefTimers.clear(timers.get(key));
    timers.set(
      key,
      unrefTimers.set(() => this.release(agentId, key), ms),
    );
    this.#timers.set(agentId, timers);
  }

  release(agentId: string, key: string): boolean {
    const timers = this.#timers.get(agentId);
    unrefTimers.clear(timers?.get(key));
    if (!timers?.delete(key)) return false;
    if (timers.size === 0) {
      this.#timers.delete(agentId);
      this.onFree(agentId);
    }
    return true;
  }
}

/** Tells the person what the agent came back to again and again, and got nowhere with. */
function tellStuck(services: Services, { agentId, dueAt, stuck }: WakeChange): void {
  const { agents, chats, log, notifications, secrets } = services;
  const agent = agents.get(agentId);
  if (!stuck || !agent) return;
  const { reason, conversationId, taskId } = stuck;
  log.warn('wake came back again and again', { agentId, reason, stopped: dueAt === undefined });
  const notes = stuck.note?.split('\n\n').filter((note) => !isRetryNote(note)) ?? [];
  const about = notes.length > 0 ? ` It was about: ${scrubbedPreview(secrets, notes.join(' '), 200)}` : '';
  const next =
    dueAt === undefined
      ? `${agent.name} leaves it now. If it still matters, write to ${agent.name}.`
      : `${agent.name} tries again later, or as soon as you write.`;
  const notice = {
    kind: 'blocker',
    title: `${agent.name} does not get on`,
    body: `${agent.name} began ${maxIdleReturns} times with the same thing and got nothing done. ${next}${about}`,
    tag: `stuck:${agentId}`,
    taskId,
    conversationId: conversationId && chats.get(conversationId) ? conversationId : undefined,
  } as const;
  const hearers = whoHearsOfTrouble(services, colleaguesIn(stuck.wokenBy), stuck);
  for (const person of hearers) notifications.notify({ person }, notice);
}
