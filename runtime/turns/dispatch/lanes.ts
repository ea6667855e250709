import { coolingState, lacksCredit } from '../../../common/models/accounts/blocked.ts';
import { runnableAccounts } from '../../../common/models/accounts/runnable-accounts.ts';
import type { HeldCause } from '../../../common/org/line-waits.ts';
import type { HeldWork } from '../../../common/records/activity.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Message } from '../../../common/records/message.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { latestPersonLine } from '../../models/chat-model-choice.ts';
import { shortPause } from '../../models/routing/why/waits.ts';
import { awaitingNumbering } from '../../numbers/awaiting-numbering.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { agentActivityOf } from '../agent-activity.ts';
import { isPersonWaiting } from '../answer/answer-rule.ts';
import type { NoRoute } from '../route/no-route.ts';
import { routePlan } from '../route/route-plan.ts';
import { Turn } from '../run/turn.ts';
import type { RunningTurns } from '../running-turns.ts';
import { restFromCircle } from './busy-circle.ts';
import { claimWork, type DueWork, dueWakes, nextWork, subjectOfWake } from './claim-work.ts';
import { isSwitchedOn } from './is-switched-on.ts';
import { removeHeldLines, tellHeld } from './tell-held.ts';

/** Starts a turn for each agent that has work due and may run, one at a time for each. */
export class Lanes {
  readonly held: WorkHolds;
  /** The agents whose route is being chosen, and whether something changed for them meanwhile. */
  readonly #routing = new Map<string, boolean>();
  /** By agent and chat, the person's newest line for which a route was looked for. */
  readonly #tried = new Map<string, string>();

  constructor(
    private readonly services: Services,
    private readonly turns: RunningTurns,
    private readonly mayStart: (agentId: string) => boolean,
  ) {
    this.held = new WorkHolds(services, (agentId) => this.pump([agentId]));
  }

  freeAgent(agentId: string): Agent | undefined {
    if (!this.mayStart(agentId) || this.turns.mainTurn(agentId)) return undefined;
    const agent = this.services.agents.get(agentId);
    return isSwitchedOn(this.services, agent) && !awaitingNumbering(this.services.db) ? agent : undefined;
  }

  pump(agentIds: Iterable<string>): void {
    for (const agentId of agentIds) {
      const busy = this.#routing.has(agentId);
      this.#routing.set(agentId, busy);
      if (!busy) void this.#look(agentId);
    }
  }

  async #look(agentId: string): Promise<void> {
    await guardedAsync(this.services.log, 'turn not started', () => this.#startTurn(agentId), { agentId });
    const changed = this.#routing.get(agentId);
    this.#routing.delete(agentId);
    if (changed) this.pump([agentId]);
  }

  /** The route comes before the claim: work that no model can run stays in the queue, and leaves no run behind. */
  async #startTurn(agentId: string): Promise<void> {
    const { services } = this;
    await nextRound(isPersonWaiting(services, agentId, dueWakes(services, agentId)));
    await this.#startWork(agentId, []);
  }

  /** `aside`: the subjects that wait for a model picked for them alone. They hold up nothing else. */
  async #startWork(agentId: string, aside: readonly string[]): Promise<void> {
    const { services } = this;
    const planned = this.#nextWork(agentId, aside);
    if (!planned) return aside.length > 0 ? undefined : this.held.lift(agentId);
    if (restFromCircle(services, planned)) return this.pump([agentId]);
    const plan = routePlan(services, planned);
    const { idsMoved, routes } = this.turns.runner;
    const line = this.#newLine(agentId);
    if (line) routes.forgetChecks();
    const choose = () => routes.choose(plan.request);
    let route = await choose();
    if ('why' in route && line) {
      askAgain(services, line);
      route = await choose();
    }
    if (idsMoved !== this.turns.runner.idsMoved) return;

    const work = this.#nextWork(agentId, aside);
    if (!work) return this.held.lift(agentId);
    if ('why' in route) {
      const isPicked = route.bound?.by === 'pick';
      this.held.hold(agentId, route, isPicked ? planned.wakes : dueWakes(services, agentId));
      return isPicked ? this.#startWork(agentId, [...aside, subjectOfWake(services, planned.wakes[0])]) : undefined;
    }
    const isSame = subjectOfWake(services, work.wakes[0]) === subjectOfWake(services, planned.wakes[0]);
    if (!isSame) return this.pump([agentId]);
    const forPerson = isPersonWaiting(services, agentId, work.wakes);
    const count = this.turns.runner.crowdFor(route.engine, { forPerson });
    if (count > 0) {
      this.held.hold(agentId, { cause: 'crowded', why: `${countOf(count, 'agent')} at work already.`, count }, []);
      return;
    }
    this.held.lift(agentId);

    const turn = services.db.tx(() => new Turn(services, claimWork(services, work), plan, route));
    const { conversationId, wakes } = work;
    // A reminder goes ahead of lines that still wait.
    const answered = wakes.some(({ reason }) => reason === 'message') && conversationId;
    const remove = () => answered && removeHeldLines(services, agentId, answered);
    guarded(services.log, 'that the work was held still stands there', remove, { agentId });
    this.turns.nextChat.delete(agentId);
    this.turns.runner.launch(turn);
  }

  /** The newest of the lines by which people wait for the agent, in whichever chat, unless it was there at the last try. */
  #newLine(agentId: string): Message | undefined {
    const { services } = this;
    const wakes = dueWakes(services, agentId);
    const chatIds = new Set(wakes.flatMap(({ conversationId }) => conversationId ?? []));
    const lines = [...chatIds].flatMap((chatId) => {
      const ofChat = wakes.filter(({ conversationId }) => conversationId === chatId);
      const line = isPersonWaiting(services, agentId, ofChat) ? latestPersonLine(services, chatId) : undefined;
      const place = `${agentId} ${chatId}`;
      if (!line || this.#tried.get(place) === line.id) return [];
      this.#tried.set(place, line.id);
      return line;
    });
    return lines.sort((one, other) => other.createdAt - one.createdAt)[0];
  }

  #nextWork(agentId: string, aside: readonly string[]): DueWork | undefined {
    const agent = this.freeAgent(agentId);
    return agent && nextWork(this.services, agent, { nextChat: this.turns.nextChat.get(agentId), aside });
  }
}

/** The agents whose work nothing can run now. Their wakes stay in the queue, and whoever waits for them is told why. */
class WorkHolds {
  readonly #holds = new Map<string, { cause: NoRoute; timer: unknown }>();

  constructor(
    private readonly services: Services,
    private readonly tryAgain: (agentId: string) => void,
  ) {}

  get agentIds(): string[] {
    return [...this.#holds.keys()];
  }

  agentIdsFor(cause: HeldCause): string[] {
    return this.agentIds.filter((agentId) => this.#holds.get(agentId)?.cause.cause === cause);
  }

  get(agentId: string): HeldWork | undefined {
    const cause = this.#holds.get(agentId)?.cause;
    const wakes = cause ? dueWakes(this.services, agentId) : [];
    if (!cause || wakes.length === 0) return undefined;
    return { ...cause, taskIds: [...new Set(wakes.flatMap(({ taskId }) => taskId ?? []))] };
  }

  /** `wakes`: the work that waits. */
  hold(agentId: string, cause: NoRoute, wakes: readonly Wake[]): void {
    const { services } = this;
    const before = this.#holds.get(agentId);
    unrefTimers.clear(before?.timer);
    const wait = Math.max(secondMs, Math.min(minuteMs, (cause.until ?? Infinity) - services.clock.now()));
    this.#holds.set(agentId, { cause, timer: unrefTimers.set(() => this.tryAgain(agentId), wait) });
    for (const wake of wakes) tellHeld(services, wake, cause);
    if (before?.cause.why === cause.why) return;
    services.log.info('work held', { agentId, cause: cause.cause, why: cause.why });
    agentActivityOf(services.bus).announce();
  }

  lift(agentId: string): void {
    unrefTimers.clear(this.#holds.get(agentId)?.timer);
    this.#holds.delete(agentId);
  }

  liftAll(): void {
    for (const agentId of this.#holds.keys()) this.lift(agentId);
  }
}

/**
 * Whoever writes wants it tried: they may have topped up the key, or mended their server. So each new line of theirs has what
 * rests after a failure asked once, as by "Retry". What agents do by themselves leaves it at rest.
 */
function askAgain({ accounts, catalog, clock }: Services, { createdAt }: Message): void {
  catalog.askAgain();
  const now = clock.now();
  for (const account of runnableAccounts(accounts.list())) {
    const block = coolingState(account, now);
    const mayAnswer = lacksCredit(account) ? (account.hold?.since ?? 0) < createdAt : block && shortPause(block, now);
    if (mayAnswer) accounts.tryAgain(account.id);
  }
}
