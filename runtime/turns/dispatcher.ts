import { availableParallelism } from 'node:os';
import type { HeldWork, LiveActivity } from '../../common/records/activity.ts';
import { minuteMs, secondMs } from '../../common/time/durations.ts';
import { waitAtMost } from '../../common/time/wait-at-most.ts';
import { awaitingNumbering } from '../numbers/awaiting-numbering.ts';
import { pickQuietLines } from '../org/delivery/quiet/pick-quiet-lines.ts';
import { chatCoalesceKey } from '../org/delivery/wake-keys.ts';
import type { Services } from '../services.ts';
import { guarded, guardedAsync } from '../storage/log/log.ts';
import { agentActivityOf } from './agent-activity.ts';
import { claimWork } from './dispatch/claim-work.ts';
import { isSwitchedOn } from './dispatch/is-switched-on.ts';
import { dueWakes, WorkHolds } from './dispatch/work-holds.ts';
import { type ExecutorOptions, executeTurn } from './run/execute-turn.ts';
import { Turn } from './run/turn.ts';

const quietDelayMs = 2 * minuteMs;
const stopWaitMs = 5 * secondMs;

/** Turns due wakes into turns, one at a time for each agent, and lets lines into a turn that runs. */
export class Dispatcher {
  /** Each live turn with its end. */
  readonly #turns = new Map<Turn, Promise<void>>();
  /** By agent: the chat that its next turn is for. */
  readonly #nextChat = new Map<string, string>();
  readonly #waitingForSlot = new Set<string>();
  readonly #holds: WorkHolds;
  /** Absent while it is stopped. */
  #subscriptions?: (() => void)[];

  constructor(
    private readonly services: Services,
    private readonly options: ExecutorOptions,
  ) {
    this.#holds = new WorkHolds(services, (agentId) => this.#pump([agentId]));
  }

  start(): void {
    const { scheduler, bus, wakes, org } = this.services;
    if (this.#subscriptions) return;
    this.#subscriptions = [
      scheduler.onDueWakes((agentIds) => this.#pump(agentIds)),
      bus.on('agent.upserted', ({ id }) => queueMicrotask(() => this.#pump([id]))),
      bus.on('numbers.changed', () => queueMicrotask(() => this.#subscriptions && this.#pump(wakes.dueAgents()))),
    ];
    this.#pump(wakes.dueAgents());
    this.quietArrived(org.list().map(({ id }) => id));
  }

  /** Cuts the live turns off; their work goes on at the next start. */
  async stop(): Promise<void> {
    for (const unsubscribe of this.#subscriptions ?? []) unsubscribe();
    this.#subscriptions = undefined;
    this.#holds.liftAll();
    const turns = [...this.#turns.keys()];
    for (const turn of turns) turn.stop('shutdown');
    await Promise.all(this.#turns.values());
    const runIds = turns.map(({ runId }) => runId);
    if (runIds.length > 0) this.services.kv.set('system', 'shutdownRuns', runIds, this.services.clock.now());
  }

  activity(): LiveActivity[] {
    return [...this.#turns.keys()].map((turn) => turn.activity);
  }

  /** How many turns may run a coding agent's process at the same time. */
  capacity(): number {
    return Math.max(2, availableParallelism());
  }

  heldWork(agentId: string): HeldWork | undefined {
    return this.#holds.get(agentId);
  }

  /** Folds the chat's new lines into the running turn and says whether it took them all. Never wakes. */
  async steer(agentId: string, chatId: string): Promise<boolean> {
    const turn = this.#mainTurn(agentId);
    if (!turn) return false;
    if (turn.work.conversationId !== chatId && !this.#nextChat.has(agentId)) this.#nextChat.set(agentId, chatId);
    return turn.steering.fold(chatId);
  }

  /** Folds only: the chat is not picked next. */
  hear(agentId: string, chatId: string): void {
    void this.#mainTurn(agentId)?.steering.fold(chatId);
  }

  /** For an important line: folds it in, and interrupts a turn that cannot take it now. Its chat comes next. */
  async urgent(agentId: string, chatId: string): Promise<void> {
    this.#nextChat.set(agentId, chatId);
    // Where the running turn answers the line, this wake is spent and starts nothing.
    this.services.wakes.wake({
      agentId,
      reason: 'message',
      conversationId: chatId,
      coalesceKey: chatCoalesceKey(chatId),
    });
    await this.#mainTurn(agentId)?.takeUrgently(chatId);
  }

  /** A note for the turn's next step. `retry` is called at the turn's end when it was taken and then never arrived. */
  async tell(agentId: string, runId: string, text: string, retry?: () => void): Promise<'taken' | 'held'> {
    const turn = this.#find((live) => live.runId === runId && live.work.agent.id === agentId);
    return text.trim() && (await turn?.steering.tell(text, retry)) ? 'taken' : 'held';
  }

  /** The person's stop of an agent's turn, if it works in that chat; false when no such turn runs. */
  async interrupt(agentId: string, chatId?: string): Promise<boolean> {
    const turn = this.#mainTurn(agentId);
    if (!turn) return false;
    const inChat = !chatId || agentActivityOf(this.services.bus).withChats(turn.activity).chats?.includes(chatId);
    return inChat ? this.cancelRun(turn.runId) : false;
  }

  async cancelRun(runId: string): Promise<boolean> {
    const turn = this.#find((live) => live.runId === runId);
    if (!turn) return false;
    turn.stop('human');
    await waitAtMost(stopWaitMs, Promise.resolve(this.#turns.get(turn)));
    return true;
  }

  /** Lets an agent with nothing to do pick up its quiet lines. */
  idle(agentId: string, delayMs = 0): void {
    const { services } = this;
    const pickUp = () => this.#freeAgent(agentId) && pickQuietLines(services, agentId, delayMs);
    guarded(services.log, 'quiet pickup failed', pickUp, { agentId });
  }

  quietArrived(agentIds: readonly string[]): void {
    for (const agentId of agentIds) this.idle(agentId, quietDelayMs);
  }

  #find(test: (turn: Turn) => boolean): Turn | undefined {
    return [...this.#turns.keys()].find(test);
  }

  #mainTurn(agentId: string): Turn | undefined {
    return this.#find(({ work }) => work.agent.id === agentId && !work.split);
  }

  #freeAgent(agentId: string) {
    if (!this.#subscriptions || this.#mainTurn(agentId)) return undefined;
    const agent = this.services.org.get(agentId);
    return isSwitchedOn(this.services, agent) && !awaitingNumbering(this.services.db) ? agent : undefined;
  }

  #pump(agentIds: Iterable<string>): void {
    for (const agentId of agentIds)
      guarded(this.services.log, 'turn not started', () => this.#startTurn(agentId), { agentId });
  }

  #startTurn(agentId: string): void {
    const { services } = this;
    this.#waitingForSlot.delete(agentId);
    const agent = this.#freeAgent(agentId);
    const route =
      agent && dueWakes(services, agentId).length > 0 && this.options.chooseRoute(services, { agent, exclude: [] });
    if (route && 'why' in route) {
      this.#holds.hold(agentId, route);
      return;
    }
    this.#holds.lift(agentId);
    if (!agent || !route) return;
    const isHeavy = (engineId: string) => services.engines.get(engineId).caps.ownTools;
    if (
      isHeavy(route.engine) &&
      this.activity().filter(({ engine }) => engine && isHeavy(engine)).length >= this.capacity()
    ) {
      this.#waitingForSlot.add(agentId);
      return;
    }

    const turn = services.db.tx(() => {
      const work = claimWork(services, agent, this.#nextChat.get(agentId));
      return work && new Turn(services, work, route);
    });
    this.#nextChat.delete(agentId);
    if (!turn) return;
    // The lane is taken before the turn makes its first step.
    const ended = Promise.resolve().then(() => this.#run(turn));
    this.#turns.set(turn, ended);
  }

  async #run(turn: Turn): Promise<void> {
    const { services } = this;
    const agentId = turn.work.agent.id;
    await guardedAsync(services.log, 'turn failed', () => executeTurn(services, turn, this.options), {
      runId: turn.runId,
    });
    this.#turns.delete(turn);
    agentActivityOf(services.bus).drop(turn.runId);
    // Not in this tick: a row of instant turns must not starve the event loop.
    setImmediate(() => {
      this.#pump([...this.#waitingForSlot, agentId]);
      this.idle(agentId);
    });
  }
}
