import { asNumber } from '../../../common/json.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { nearestEffort } from '../../engines/shared/nearest-effort.ts';
import { answerObject } from '../helper-calls/answer-object.ts';
import type { StructuredAnswer, StructuredRequest, StructuredRunner } from '../helper-calls/structured-runner.ts';
import type { DecisionBackend, DecisionRequest, RawDecision } from './decision.ts';
import { backendTimeoutMs, sureFrom } from './decision.ts';
import { decisionPrompt, decisionSchema, decisionSystemText } from './decision-prompt.ts';

/** The second thought ends this long before the decision's deadline, which would take the first answer with it. */
const retryMarginMs = 500;

/** A chat model as a decision backend. An unsure answer at low effort is asked once more, at medium. */
export class ModelDecider implements DecisionBackend {
  constructor(
    readonly id: string,
    private readonly runnerFor: (request: DecisionRequest) => StructuredRunner,
    readonly available: DecisionBackend['available'],
    private readonly clock: Clock,
  ) {}

  async decide(request: DecisionRequest, signal: AbortSignal): Promise<RawDecision> {
    const { timeoutMs, files } = request;
    const endsAt = this.clock.now() + (timeoutMs ?? backendTimeoutMs);
    const ask = (more: Partial<StructuredRequest>) =>
      this.runnerFor(request)({
        purpose: 'decision',
        system: decisionSystemText(request),
        prompt: decisionPrompt(request),
        schema: decisionSchema(request),
        signal,
        files,
        ...more,
      });
    const first = await ask({ deadlineMs: timeoutMs });
    const decision = this.#read(first);
    const left = endsAt - this.clock.now() - retryMarginMs;
    if (decision.confidence >= sureFrom || !couldThinkHarder(first) || signal.aborted || left <= 0) return decision;
    const second = await ask({ effort: 'medium', deadlineMs: left }).catch(() => undefined);
    const better = second && answerObject(second) && this.#read(second);
    return better && better.confidence >= decision.confidence ? better : decision;
  }

  #read(answer: StructuredAnswer): RawDecision & { confidence: number } {
    const reply = answerObject(answer);
    return { ...reply, confidence: reply ? (asNumber(reply.confidence) ?? 0.5) : 0, by: `${this.id}:${answer.by}` };
  }
}

function couldThinkHarder({ effort, efforts = [] }: StructuredAnswer): boolean {
  return (effort === 'none' || effort === 'low') && (nearestEffort('medium', efforts) ?? effort) !== effort;
}
