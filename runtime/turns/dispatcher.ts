import type { HeldWork, LiveActivity } from '../../common/records/activity.ts';
import { minuteMs, secondMs } from '../../common/time/durations.ts';
import { waitAtMost } from '../../common/time/wait-at-most.ts';
import { guarded } from '../../machine/log/log.ts';
import { setNextRoute } from '../models/next-model.ts';
import { pickQuietLines } from '../org/delivery/quiet/pick-quiet-lines.ts';
import { chatCoalesceKey } from '../org/delivery/wake-keys.ts';
import type { Services } from '../services.ts';
import type { CallState } from '../tools/tool-registry.ts';
import { agentActivityOf } from './agent-activity.ts';
import { dueWakes } from './dispatch/claim-work.ts';
import { LaneHolds } from './dispatch/lane-holds.ts';
import { Lanes } from './dispatch/lanes.ts';
import { LiveTurns } from './dispatch/live-turns.ts';
import { PartLanes, type PartStart } from './dispatch/part-lanes.ts';
import type { ExecutorOptions } from './run/execute-turn.ts';
import { switchInTurn } from './run/switch-in-turn.ts';
import type { Turn } from './run/turn.ts';

const quietDelayMs = 2 * minuteMs;
const stopWaitMs = 5 * secondMs;
/** A call that waits for the very move it asked for would never end. */
const leaveWaitMs = 30 * secondMs;
const maxContinues = 5;

/** Turns due wakes into turns, and is everybody's way to a turn that runs. */
export class Dispatcher {
  readonly #live: LiveTurns;
  readonly #lanes: Lanes;
  readonly #partLanes: PartLanes;
  readonly #holds = new LaneHolds((agentId) => this.#takeUp([agentId]));
  /** By agent: how many turns in a row it has ended to go on in a new one. */
  readonly #continues = new Map<string, number>();
  /** Absent while it is stopped. */
  #subscriptions?: (() => void)[];

  constructor(
    private readonly services: Services,
    { memoryGate }: Pick<ExecutorOptions, 'memoryGate'>,
  ) {
    const mayStart = (agentId: string) =>
      !!this.#subscriptions && !services.workStop.stopped && !this.#holds.has(agentId);
    this.#live = new LiveTurns(services, { memoryGate, onEnd: (turn) => this.#onEnd(turn) });
    this.#lanes = new Lanes(services, this.#live, mayStart);
    this.#partLanes = new PartLanes(services, this.#live, mayStart);
  }

  start(): void {
    const { scheduler, bus } = this.services;
    if (this.#subscriptions) return;
    const retryHeld = () => queueMicrotask(() => this.retryHeld());
    this.#subscriptions = [
      scheduler.onDueWakes((agentIds) => this.#lanes.pump(agentIds)),
      bus.on('agent.upserted', ({ id }) => queueMicrotask(() => this.#lookAgain([id]))),
      bus.on('run.item', (item) => this.#live.find(({ runId }) => runId === item.runId)?.showStep(item)),
      bus.on('numbers.changed', () => queueMicrotask(() => this.takeUpAll())),
      bus.on('account.upserted', retryHeld),
      bus.on('models.updated', retryHeld),
      bus.on('settings.updated', retryHeld),
    ];
    this.takeUpAll();
  }

  /** Cuts the live turns off; their work goes on at the next start. */
  async stop(): Promise<void> {
    for (const unsubscribe of this.#subscriptions ?? []) unsubscribe();
    this.#subscriptions = undefined;
    this.#lanes.held.liftAll();
    const turns = [...this.#live.all.keys()];
    for (const turn of turns) turn.stop('shutdown');
    await Promise.all(this.#live.all.values());
    const runIds = turns.map(({ runId }) => runId);
    if (runIds.length > 0) this.services.kv.set('system', 'shutdownRuns', runIds, this.services.clock.now());
  }

  /** Looks for everybody's due work and quiet lines. */
  takeUpAll(): void {
    if (this.#subscriptions) this.#takeUp(this.services.org.list().map(({ id }) => id));
  }

  /** Routes the held work again. */
  retryHeld(): void {
    this.#lookAgain(this.#lanes.held.agentIds);
  }

  activity(): LiveActivity[] {
    return [...this.#live.all.keys()].map((turn) => turn.activity);
  }

  capacity(): number {
    return this.#live.capacity;
  }

  /** By account: how many turns run on it. */
  accountsInUse(): Map<string, number> {
    const counts = new Map<string, number>();
    for (const { route } of this.#live.all.keys()) counts.set(route.accountId, (counts.get(route.accountId) ?? 0) + 1);
    return counts;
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

  /** Folds the chat's new lines into the running turn and says whether it took them all. Never wakes. */
  async steer(agentId: string, chatId: string): Promise<boolean> {
    const { nextChat } = this.#lanes;
    const turn = this.#lanes.mainTurn(agentId);
    if (!turn) return false;
    if (turn.work.conversationId !== chatId && !nextChat.has(agentId)) nextChat.set(agentId, chatId);
    return turn.steering.fold(chatId);
  }

  /** Folds only: the chat is not picked next. */
  hear(agentId: string, chatId: string): void {
    void this.#lanes.mainTurn(agentId)?.steering.fold(chatId);
  }

  /** For an important line: folds it in, and interrupts a turn that cannot take it now. Its chat comes next. */
  async urgent(agentId: string, chatId: string): Promise<void> {
    this.#pickNext(agentId, chatId);
    const turn = this.#lanes.mainTurn(agentId);
    if (turn) this.#endSplitWait(turn);
    await turn?.takeUrgently(chatId);
  }

  /** Words of a live call, into the running turn; false when none takes them. */
  async relay(agentId: string, chatId: string, text: string, mode: 'next' | 'now', { pick = true } = {}) {
    const turn = this.#lanes.mainTurn(agentId);
    if (turn && mode === 'now') this.#endSplitWait(turn);
    const taken = (await turn?.steering.tell(text)) === true;
    if (taken && pick && turn?.work.conversationId !== chatId) this.#pickNext(agentId, chatId);
    return taken;
  }

  /** The line up to which a running turn has seen a chat; 0 for none. */
  seenSeq(agentId: string, runId: string, chatId: string): number {
    return this.#turnOf(agentId, runId)?.steering.readThrough(chatId) ?? 0;
  }

  /** The turn has read its own chat up to this line by a tool. */
  noteReadProgress(agentId: string, runId: string, seq: number): void {
    this.#turnOf(agentId, runId)?.steering.noteRead(seq);
  }

  /** A note for the turn's next step. `retry` is called at the turn's end when it was taken and then never arrived. */
  async tell(agentId: string, runId: string, text: string, retry?: () => void): Promise<'taken' | 'held'> {
    return text.trim() && (await this.#turnOf(agentId, runId)?.steering.tell(text, retry)) ? 'taken' : 'held';
  }

  /**
   * Ends the turn at its next step and starts a new one with the note. A split part has only its one turn, and switches
   * inside it. False when that will not happen.
   */
  continueNow(agentId: string, runId: string, note: string, route?: { modelId?: string; effort?: string }): boolean {
    const { kv, clock } = this.services;
    const turn = this.#turnOf(agentId, runId);
    if (!turn || turn.signal.aborted) return false;
    if (turn.work.split) return !!route && switchInTurn(this.services, turn, route);
    if ((this.#continues.get(agentId) ?? 0) >= maxContinues) return false;
    if (route) setNextRoute(kv, agentId, { ...route, now: true, at: clock.now() });
    if (turn.work.conversationId) this.#lanes.nextChat.set(agentId, turn.work.conversationId);
    turn.handOver = note;
    void turn.stopAtNextStep('continue');
    return true;
  }

  /** For a move to another PC: ends the agent's turns, and queues their work with the note. False when none ran. */
  async leave(agentId: string, note: string, askingRunId?: string): Promise<boolean> {
    const { log, splits } = this.services;
    guarded(log, 'stopping the splits of a moving agent failed', () => splits.stop({ agentId }, agentId), { agentId });
    const live = [...this.#live.all].filter(([{ work }]) => work.agent.id === agentId);
    const endings = live.map(async ([turn, ended]) => {
      if (!turn.work.split) turn.handOver = note;
      if (turn.runId === askingRunId) await waitAtMost(leaveWaitMs, turn.stopAtNextStep('move'));
      turn.stop('move');
      await ended;
    });
    await Promise.all(endings);
    return live.length > 0;
  }

  /** The person's stop of an agent's turn, if it works in that chat; false when no such turn runs. */
  async interrupt(agentId: string, chatId?: string): Promise<boolean> {
    const turn = this.#lanes.mainTurn(agentId);
    if (!turn) return false;
    const inChat = !chatId || agentActivityOf(this.services.bus).withChats(turn.activity).chats?.includes(chatId);
    return inChat ? this.cancelRun(turn.runId) : false;
  }

  async cancelRun(runId: string, text?: string): Promise<boolean> {
    const turn = this.#live.find((live) => live.runId === runId);
    if (!turn) return false;
    turn.stop('human', text);
    if (!turn.work.split) {
      const { log, splits } = this.services;
      const stopSplits = () => splits.afterParentTurn(runId, 'stopped');
      guarded(log, 'the pending splits of a stopped turn were not stopped', stopSplits, { runId });
    }
    await waitAtMost(stopWaitMs, Promise.resolve(this.#live.all.get(turn)));
    return true;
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

  /** A call of the runtime's tools keeps its turn from counting as quiet, whether or not the engine reports it. */
  setCall({ agentId, runId, callId }: { agentId: string; runId: string; callId: string }, state: CallState): void {
    this.#turnOf(agentId, runId)?.calls[state === 'ended' ? 'close' : 'open'](`tool:${callId}`);
  }

  /** Whether parts of this agent may start at all now. */
  startsParts(agentId: string): boolean {
    return this.#partLanes.mayStartFor(agentId);
  }

  startSplit({ agentId, splitId }: { agentId: string; splitId: string }): Promise<PartStart> {
    return this.#partLanes.start(agentId, splitId);
  }

  splitLanes(agentId?: string): { agentId: string; splitId: string; runId: string }[] {
    return this.activity().flatMap(({ agentId: id, split, runId }) =>
      split && id === (agentId ?? id) ? { agentId: id, splitId: split.id, runId } : [],
    );
  }

  stopSplit(splitId: string): void {
    this.#live.find(({ work }) => work.split?.splitId === splitId)?.stop('human', 'The split was stopped.');
  }

  #turnOf(agentId: string, runId: string): Turn | undefined {
    return this.#live.find((live) => live.runId === runId && live.work.agent.id === agentId);
  }

  /** Where the running turn answers the chat's lines, this wake is spent and starts nothing. */
  #pickNext(agentId: string, conversationId: string): void {
    this.#lanes.nextChat.set(agentId, conversationId);
    const coalesceKey = chatCoalesceKey(conversationId);
    this.services.wakes.wake({ agentId, reason: 'message', conversationId, coalesceKey });
  }

  #endSplitWait({ runId }: Turn): void {
    const { log, splits } = this.services;
    guarded(log, 'the waiting split call did not end; it ends at its bound', () => splits.endWait(runId));
  }

  #takeUp(agentIds: readonly string[]): void {
    this.#lookAgain(agentIds);
    this.quietArrived(agentIds);
  }

  #lookAgain(agentIds: readonly string[]): void {
    this.#lanes.pump(agentIds);
    this.services.splits.pump();
  }

  #onEnd({ work: { agent, split }, stopKind }: Turn): void {
    if (stopKind === 'continue') this.#continues.set(agent.id, (this.#continues.get(agent.id) ?? 0) + 1);
    else if (!split) this.#continues.delete(agent.id);
    this.#lookAgain([...this.#lanes.waitingForSlot, agent.id]);
    if (this.#subscriptions) this.idle(agent.id);
  }
}
