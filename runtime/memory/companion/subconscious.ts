import { attempt } from '../../../common/attempt.ts';
import type { Task, TaskResult } from '../../../common/records/task.ts';
import { agentOwnerOf } from '../../../common/tasks/task-state.ts';
import { mainThread } from '../../../common/threads.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { HelperUsage, RunnerOptions } from '../../models/helper-calls/book-helper-call.ts';
import { helperCost } from '../../models/helper-calls/book-helper-call.ts';
import { boundWords } from '../../models/helper-calls/bound-words.ts';
import { replayConversation } from '../../models/helper-calls/replay-conversation.ts';
import type { StructuredRunner } from '../../models/helper-calls/structured-runner.ts';
import { structuredRunner } from '../../models/helper-calls/structured-runner.ts';
import type { ConversationOpener } from '../../models/helper-calls/text-conversation.ts';
import type { Services } from '../../services.ts';
import type { Verdict } from '../../tasks/watch/task-verifier.ts';
import type { OverdueCall, TimeoutDecision } from '../../tools/timeout-review.ts';
import { callVoiceText } from '../../turns/sessions/call-voice-text.ts';
import { subconsciousId } from './author.ts';
import type { ExcerptSize } from './chat-lines.ts';
import { chatExcerpt } from './chat-lines.ts';
import { deferHints, forgetHints, promoteHints, storedHints } from './hints.ts';
import { decideToolTimeout } from './judge/decide-tool-timeout.ts';
import { verifyResult } from './judge/verify-result.ts';
import type { ColleaguesTurn } from './look/colleagues-words.ts';
import { Looks } from './look/looks.ts';
import type { BeforeTurnInput } from './look/wake-text.ts';
import type { LoopEnd, LoopRequest, LoopResult } from './loop/loop-context.ts';
import { runSubconscious } from './loop/run-subconscious.ts';
import { SubconsciousMind } from './mind/subconscious-mind.ts';
import { logQuietly, quietly } from './quietly.ts';
import type { SubconsciousTrace } from './trace.ts';
import { forgetTraces, storeTrace, takeStoredTrace } from './trace.ts';

const callTimeoutMs = 3 * minuteMs;
const settleMs = 4 * secondMs;
const noModelAnswer = 'The subconscious cannot answer: no model is connected for it.';
const failedAnswer = 'The subconscious could not answer.';
const silences: Record<LoopEnd, string | undefined> = {
  done: undefined,
  steps: undefined,
  'no-model': noModelAnswer,
  'no-prompt': 'The subconscious cannot answer: its prompt (prompts/subconscious.md) is empty.',
  failed: failedAnswer,
  budget: 'The subconscious could not answer in time.',
};

/** Replace the connected models. Without a runner there are no looks either. */
interface SubconsciousDeps {
  opener?: ConversationOpener | 'off';
  runner?: StructuredRunner | 'off';
}

interface Question extends Pick<LoopRequest, 'agent' | 'conversationId' | 'taskId' | 'mode' | 'signal'> {
  ask: string;
  thread?: string;
  context?: ExcerptSize;
}

/** The companion: a cheap model beside every agent, which does none of its work. No operation throws. */
export class Subconscious {
  readonly minds: SubconsciousMind;
  readonly looks: Looks;
  /** The traces that were handed out together with pointers. */
  readonly #withHints = new WeakSet<SubconsciousTrace>();

  constructor(
    private readonly services: Services,
    private readonly deps: SubconsciousDeps = {},
  ) {
    this.minds = new SubconsciousMind(services, (agentId) => this.#chatOpener(agentId));
    this.looks = new Looks(services, this.minds);
  }

  /** Sets the turn's pointers and perhaps its effort. A turn that then does not run gives the result to `putBack`. */
  async beforeTurn(input: BeforeTurnInput): Promise<SubconsciousTrace | undefined> {
    const { services } = this;
    const { agent, thread } = input;
    const fresh = await this.looks.lookFirst(input).catch(logQuietly(services.log, 'subconscious look failed'));
    const promote = () => promoteHints(services, agent.id, thread, fresh ?? []);
    const hints = quietly(services.log, 'subconscious hints not kept', promote);
    const trace = this.takeTrace(agent.id, thread);
    if (!hints?.length) return trace;
    const handed = trace ?? { calls: [] };
    this.#withHints.add(handed);
    return handed;
  }

  /** Beside a turn for colleagues, which gets nothing of it. */
  duringColleagues(turn: ColleaguesTurn): void {
    const runner = this.#decisionRunner(turn.agent.id);
    if (runner) this.looks.noteColleagues(turn, runner);
  }

  putBack(agentId: string, thread: string, trace: SubconsciousTrace): void {
    const { services } = this;
    const defer = () => deferHints(services, agentId, thread, storedHints(services, agentId, thread, 'now'));
    if (this.#withHints.delete(trace)) quietly(services.log, 'subconscious hints not kept', defer);
    if (trace.calls.length > 0) this.keepTrace(agentId, thread, trace);
  }

  keepTrace(agentId: string, thread: string, trace: SubconsciousTrace): void {
    const { services } = this;
    quietly(services.log, 'subconscious trace not kept', () => storeTrace(services, `${agentId}:${thread}`, trace));
  }

  takeTrace(agentId: string, thread: string): SubconsciousTrace | undefined {
    const { services } = this;
    return quietly(services.log, 'subconscious trace not read', () =>
      takeStoredTrace(services, `${agentId}:${thread}`),
    );
  }

  /** Drops its open conversations, and whatever it stored whose text passes the test. */
  forget(test: (text: string) => boolean): void {
    this.minds.forgetAll();
    quietly(this.services.log, 'subconscious trace not cleared', () => {
      forgetHints(this.services, test);
      forgetTraces(this.services, test);
    });
  }

  async ask({ ask: task, thread = mainThread, context: size, ...about }: Question): Promise<string> {
    try {
      const context = chatExcerpt(this.services, about.agent.id, about.conversationId, size);
      const { answer, end } = await this.flow({
        ...about,
        thread,
        task,
        context,
        maxSteps: 12,
        budgetMs: 5 * minuteMs,
      });
      return answer || (silences[end] ?? 'The subconscious has nothing to add.');
    } catch (error) {
      logQuietly(this.services.log, 'subconscious ask failed')(error);
      return failedAnswer;
    }
  }

  flow(request: LoopRequest): Promise<LoopResult> {
    return runSubconscious(this.services, this.#decisionRunner(request.agent.id), request);
  }

  verify(task: Task, result: TaskResult): Promise<Verdict> {
    return verifyResult(this.services, task, result, this.#decisionRunner(agentOwnerOf(task) ?? subconsciousId));
  }

  toolTimeout(call: OverdueCall): Promise<TimeoutDecision> {
    return decideToolTimeout(this.services, call);
  }

  settle(): Promise<void> {
    return this.looks.settle();
  }

  /** Gives running looks a moment to store what they found. */
  async stop(): Promise<void> {
    await waitAtMost(settleMs, this.settle());
    this.minds.close();
  }

  #chatOpener(agentId: string): ConversationOpener | undefined {
    const { opener, runner } = this.deps;
    if (opener === 'off' || runner === 'off' || this.services.workStop.holds('companion')) return undefined;
    if (opener || runner) return opener ?? (runner && replayConversation(runner));
    return this.#connected() ? callVoiceText(this.services, this.#runnerDeps(agentId)) : undefined;
  }

  #decisionRunner(agentId: string): StructuredRunner | undefined {
    const { services } = this;
    const { runner } = this.deps;
    if (runner === 'off' || services.workStop.holds('companion') || (!runner && !this.#connected())) return undefined;
    const options = () => ({ ...this.#runnerDeps(agentId), bound: boundWords(services, agentId) });
    const run = runner ?? structuredRunner(services, options());
    const stop = services.workStop.untilStop('companion');
    return (request) => run({ ...request, signal: request.signal ? AbortSignal.any([request.signal, stop]) : stop });
  }

  #connected(): boolean {
    return attempt(() => this.services.catalog.index().available.length > 0) ?? false;
  }

  #runnerDeps(agentId: string): Omit<RunnerOptions, 'bound'> {
    return { timeoutMs: callTimeoutMs, neverCools: true, onUsage: (used) => this.#bookUse(used, agentId) };
  }

  #bookUse(used: HelperUsage, agentId: string): void {
    const amount = helperCost(this.services, used);
    if (amount > 0)
      this.services.spend.record({ agentId, amount, currency: 'USD', kind: 'tokens', ref: subconsciousId });
  }
}
