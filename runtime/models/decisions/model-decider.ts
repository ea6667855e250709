import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { asNumber } from '../../../common/json.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { nearestEffort } from '../../engines/shared/nearest-effort.ts';
import { answerObject } from '../helper-calls/answer-object.ts';
import type { StructuredAnswer, StructuredRequest, StructuredRunner } from '../helper-calls/structured-runner.ts';
import {
  backendTimeoutMs,
  type DecisionBackend,
  type DecisionRequest,
  type RawDecision,
  sureFrom,
} from './decision.ts';

/** The second thought ends this long before the decision's deadline, which would take the first answer with it. */
const retryMarginMs = 500;

const rules = `I am a decision function inside an agent runtime.
I answer the question from the given context alone. My reply is JSON that matches the schema, nothing else.
"confidence" is my probability (0..1) that the answer is right.
For choices, I pick "none" when no option fits or I cannot judge it.`;

const explanationRule =
  '"reason" says in one short line why I picked that option; "second" is the next-best option and why ("" and "" when there is none).';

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

function decisionSystemText({ type, instructions, explain }: DecisionRequest): string {
  return [rules, instructions, type === 'choice' && explain && explanationRule].filter(Boolean).join('\n\n');
}

function decisionPrompt({ type, question, options = [], context }: DecisionRequest): string {
  return [
    `Question: ${question}`,
    ...(options.length > 0 ? ['Options:', ...options.map((option) => `- ${option}`)] : []),
    ...(context ? ['', 'Context:', context] : []),
    ...(type === 'score' ? ['', '"score" is between 0 and 1.'] : []),
  ].join('\n');
}

function decisionSchema({ type, options = [], explain }: DecisionRequest): JsonSchema {
  const share: JsonSchema = { type: 'number', minimum: 0, maximum: 1 };
  if (type === 'predicate') return exactly({ value: { type: 'boolean' }, confidence: share });
  if (type === 'score') return exactly({ score: share, confidence: share });
  const pick: Record<string, JsonSchema> = { choice: { type: 'string', enum: options }, confidence: share };
  if (!explain) return exactly(pick);
  const reason: JsonSchema = { type: 'string' };
  return exactly({ ...pick, reason, second: exactly({ choice: { type: 'string', enum: [...options, ''] }, reason }) });
}

function exactly(properties: Record<string, JsonSchema>): JsonSchema {
  return { type: 'object', properties, required: Object.keys(properties), additionalProperties: false };
}
