import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import type { Run, RunItem } from '../../../common/records/run.ts';
import type { SplitFacts } from '../../../common/records/split-facts.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { EngineRequest, InputItem } from '../../engines/contract/engine-request.ts';
import { takesTemperature } from '../../engines/takes-temperature.ts';
import type { SubconsciousTrace } from '../../memory/companion/trace.ts';
import { ChatBlockDelivery } from '../../org/chat-blocks/chat-block-delivery.ts';
import type { Services } from '../../services.ts';
import type { PendingResults } from '../../splits/results.ts';
import { noteColleagues, threadOfTurn } from '../../visibility/colleague-turn.ts';
import { answersIn } from '../../visibility/whose-words.ts';
import type { WrittenStop } from '../../work-stop/written-stop.ts';
import { agentActivityOf } from '../agent-activity.ts';
import { AnswerDraft } from '../answer/answer-draft.ts';
import { isPersonWaiting } from '../answer/answer-rule.ts';
import type { ClaimedWork, PartWork } from '../dispatch/claim-work.ts';
import { answeredIn, noteAnswered } from '../input/answered-line.ts';
import { earlierAttempts, isResumed } from '../input/earlier-attempts.ts';
import { colleaguesOfTurn } from '../input/speakers.ts';
import { activityStep } from '../journal/activity-step.ts';
import { type Cut, cutTexts, type Stop, stopKinds } from '../journal/why-ended.ts';
import { repairNotesOf } from '../repair-notes.ts';
import type { RoutePlan } from '../route/route-plan.ts';
import { runRouteFields, type TurnRoute } from '../route/turn-route.ts';
import { Steering } from './steering.ts';

/** How long an important line waits for a tool call to end before the call is cut off. */
const safePointMs = 3 * secondMs;

/** One live turn: what it is about, and the handles by which others reach it. Making it starts its run in the journal. */
export class Turn {
  readonly runId: string;
  /** Its agent's turns about the same since one there came through, newest first: those that a person stopped days ago, too. */
  readonly unfinishedBefore: Run[];
  readonly repairNotes: string[];
  readonly steering: Steering;
  readonly calls = new OpenToolCalls();
  readonly blocks: ChatBlockDelivery;
  /** A person is out for its answer. */
  readonly isAwaited: boolean;
  readonly draft: AnswerDraft;
  activity: LiveActivity;
  /** Its work goes on later. */
  cut?: Cut;
  /** Its work is over. */
  stopped?: Stop;
  /** In the words that its run keeps. */
  whyEnded?: string;
  /** The note for the turn that takes its work over. */
  handOver?: string;
  /** What the latest attempt was given to read, and of that what was said or noted for this turn. */
  sent?: Pick<EngineRequest, 'system' | 'input'> & { news: InputItem[] };
  /** What the companion left for this turn, until an engine is given it. */
  trace?: SubconsciousTrace;
  /** What its parts brought back stands in its input. */
  splitResults?: PendingResults;
  /** Another turn has its work. */
  isTaken = false;
  #makesWay = false;
  #on: { route: TurnRoute; plan: RoutePlan };
  readonly #abort = new AbortController();

  constructor(
    private readonly services: Services,
    readonly work: ClaimedWork | PartWork,
    plan: RoutePlan,
    route: TurnRoute,
  ) {
    this.#on = { plan, route };
    const { agent, reason, origin, split } = work;
    // A part belongs to the chat and task of its origin, though it neither reads nor answers there.
    const { parentConversationId: conversationId, parentTaskId: taskId } = split ?? {
      parentConversationId: work.conversationId,
      parentTaskId: work.taskId,
    };
    const about = { agentId: agent.id, conversationId, origin };
    this.isAwaited = isPersonWaiting(services, agent.id, work.wakes);
    const people = colleaguesOfTurn(services, work);
    this.unfinishedBefore = earlierAttempts(services, work, people);
    const told = toldOfRoute(route, plan);
    const run = services.runs.start({
      ...about,
      ...told.run,
      taskId,
      trigger: reason,
      splitId: split?.splitId,
    });
    this.runId = run.id;
    noteColleagues(services, run.id, people);
    const heard = work.wakes.flatMap(({ wokenBy }) => answersIn(wokenBy));
    noteAnswered(services, run.id, split ? answeredIn(services, split.parentRunId) : heard);
    this.repairNotes = split ? [] : repairNotesOf(services, agent.id, this.thread);
    this.activity = dropUndefined({
      ...about,
      ...told.activity,
      taskId: split ? undefined : taskId,
      runId: run.id,
      startedAt: services.clock.now(),
      split: split && shownPart(split),
    });
    this.steering = new Steering(services, this);
    this.draft = new AnswerDraft(services, this);
    this.blocks = new ChatBlockDelivery(services, {
      agentId: agent.id,
      runId: run.id,
      readSoFar: () => this.steering.readSoFar(),
      wakeOnHold: !split,
      earlierRunIds: isResumed(work) ? this.unfinishedBefore.map(({ id }) => id) : [],
    });
  }

  /** By what the model was chosen. */
  get plan(): RoutePlan {
    return this.#on.plan;
  }

  /** The model and account that it runs on. */
  get route(): TurnRoute {
    return this.#on.route;
  }

  /** Whose context it goes on in. */
  get thread(): string {
    return threadOfTurn(this.services, { runId: this.runId, split: this.work.split });
  }

  get signal(): AbortSignal {
    return this.#abort.signal;
  }

  /** Its work goes on later. */
  cutOff(cut: Cut, why = cutTexts[cut]): void {
    if (!this.cut && !this.stopped) [this.cut, this.whyEnded] = [cut, why];
    this.#end(cut, why);
  }

  /** This holds even over an earlier interruption: the work is not taken up again. */
  stopForGood(stop: WrittenStop): void {
    const why = stopKinds[stop.kind].text;
    [this.cut, this.stopped, this.whyEnded] = [undefined, stop, why];
    this.#end('human', why);
  }

  /** Engines and tools, on other PCs too, know by `stopKind` whether the work goes on. */
  #end(stopKind: Cut | 'human', why: string): void {
    this.#abort.abort(new OstrelError('cancelled', why, { details: { stopKind } }));
  }

  /** Lets the calls that are open end first. */
  cutAtNextStep(cut: Cut): Promise<void> {
    return new Promise((resolve) => this.calls.whenEnded(() => resolve(this.cutOff(cut))));
  }

  /** Ends after a tool call, never in the middle of an answer: one that is being written is soon there. */
  makeWay(): void {
    if (!this.#makesWay) this.calls.whenNextEnded(() => this.cutOff('reminder'));
    this.#makesWay = true;
  }

  /** An engine reads a steered line only between tool calls, so a call that goes on and on is cut off for it. Says whether it was. */
  async takeUrgently(chatId: string): Promise<boolean> {
    if (!this.steering.reading && chatId === this.work.conversationId) return false;
    let taken = false;
    const take = async () => {
      taken = await this.steering.takeLines(chatId);
      await new Promise<void>((resolve) => this.calls.whenEnded(resolve));
    };
    if ((await waitAtMost(safePointMs, take())) && taken) return false;
    this.cutOff('urgent');
    return true;
  }

  show(change: Partial<LiveActivity> = {}): void {
    this.activity = dropUndefined({ ...this.activity, ...change });
    agentActivityOf(this.services.bus).set(this.activity);
  }

  showStep(item: RunItem): void {
    if (item.kind === 'tool_result') this.show({ step: undefined });
    // A call's item is announced once more when its effect is settled.
    else if (item.kind === 'tool_call' && ['none', 'pending'].includes(item.effectStatus))
      this.show({ step: activityStep(item) });
  }

  note(data: JsonObject, name?: string): RunItem {
    return this.services.runs.item(this.runId, { kind: 'note', name, data });
  }

  switchTo(route: TurnRoute, plan = this.plan): void {
    this.#on = { route, plan };
    const { runs } = this.services;
    const told = toldOfRoute(route, plan, runs.get(this.runId));
    runs.update(this.runId, told.run);
    this.show(told.activity);
  }
}

/** The tool calls and background jobs that a turn waits for. */
class OpenToolCalls {
  /** Hears of every call that opens or closes. */
  onChange?: () => void;
  readonly #ids = new Set<string>();
  readonly #waiting: (() => void)[] = [];

  get any(): boolean {
    return this.#ids.size > 0;
  }

  open(id: string): void {
    this.#ids.add(id);
    this.onChange?.();
  }

  close(id: string): void {
    this.#ids.delete(id);
    this.onChange?.();
    if (!this.any) for (const step of this.#waiting.splice(0)) step();
  }

  closeAll(): void {
    for (const id of this.#ids) this.close(id);
  }

  /** When the calls that are open end, or else the next one does. */
  whenNextEnded(step: () => void): void {
    this.#waiting.push(step);
  }

  /** At the next moment at which none is open, before the engine can start another. */
  whenEnded(step: () => void): void {
    if (this.any) this.#waiting.push(step);
    else step();
  }
}

/**
 * Who is told what a turn runs on, as it begins and whenever that changes: its run, and what pages and its answer say of it.
 * Whoever follows which account works hears `run.upserted`, which comes with both.
 */
function toldOfRoute(route: TurnRoute, { choice }: RoutePlan, before?: Run) {
  const { engine, modelId, model, modelName, effort } = route;
  const temperature = choice?.temperature;
  const temperatureSent = temperature === undefined ? undefined : takesTemperature(engine, model, effort);
  return {
    run: runRouteFields(route, before),
    activity: { engine, model: modelId, modelName, effort, temperature, temperatureSent },
  };
}

function shownPart({ splitId: id, groupId, idx, title, of, parentRunId }: SplitFacts): LiveActivity['split'] {
  return { id, groupId, idx, title, of, parentRunId };
}
