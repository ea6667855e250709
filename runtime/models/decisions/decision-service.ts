import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { asNumber, asObject, asText } from '../../../common/json.ts';
import { textPortion } from '../../../common/portion.ts';
import { raceAbort } from '../../../common/race-abort.ts';
import { brief } from '../../../common/text/cut-text.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { isPositive, timeLimit } from '../../../common/time/time-limit.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nearestEffort } from '../../engines/shared/nearest-effort.ts';
import type { Services } from '../../services.ts';
import { answerObject } from '../helper-calls/answer-object.ts';
import { isBound } from '../helper-calls/bound-words.ts';
import { leanAvailable, leanTiers } from '../helper-calls/lean/lean-candidates.ts';
import { leanPlanRunner } from '../helper-calls/lean/lean-plan-call.ts';
import {
  type StructuredAnswer,
  type StructuredRequest,
  type StructuredRunner,
  structuredRunner,
} from '../helper-calls/structured-runner.ts';
import {
  backendTimeoutMs,
  type Decision,
  type DecisionBackend,
  type DecisionRequest,
  decisionOutcome,
  isSameOption,
  noneOption,
  type RawDecision,
  sureFrom,
  zeroToOne,
} from './decision.ts';
import { DecisionClient } from './decision-client.ts';

/** The only backend that can keep to the models which some words are for. */
const routedBackend = 'llm';
const defaultContextChars = 12_000;
const maxContextChars = 40_000;
/** A backend that was told the time left may give up this much before the deadline's own timer fires. */
const timerSlackMs = 50;

/** The second thought ends this long before the decision's deadline, which would take the first answer with it. */
const retryMarginMs = 500;

const rules = `I am a decision function inside an agent runtime.
I answer the question from the given context alone. My reply is JSON that matches the schema, nothing else.
"confidence" is my probability (0..1) that the answer is right.
For choices, I pick "none" when no option fits or I cannot judge it.`;

const explanationRule =
  '"reason" says in one short line why I picked that option; "second" is the next-best option and why ("" and "" when there is none).';

/** Answers a small, bounded question with a confidence, by the first of its backends that can. */
export class DecisionService {
  constructor(
    private readonly services: Services,
    private readonly backends: readonly DecisionBackend[] = decisionBackends(services),
  ) {}

  available(): boolean {
    return this.backends.some((backend) => attempt(() => backend.available()));
  }

  /** Never throws: a failure is an answer of confidence 0 whose `by` says why. */
  async decide(request: DecisionRequest): Promise<Decision> {
    const answered = await guardedAsync(this.services.log, 'decision failed', () => this.#answer(request));
    const decision = request.signal?.aborted ? noAnswer('stopped') : (answered ?? noAnswer('none'));
    return request.type === 'choice' ? { ...decision, outcome: decisionOutcome(decision) } : decision;
  }

  async #answer(request: DecisionRequest): Promise<Decision> {
    const { type, question, context, contextChars, instructions, options = [] } = request;
    const mask = (text: string) => this.services.secrets.redact(text);
    const room = isPositive(contextChars) ? Math.min(Math.round(contextChars), maxContextChars) : defaultContextChars;
    const offered = options.map((own) => ({ own, sent: mask(own).trim() })).filter(({ sent }) => sent);
    if (type === 'choice' && offered.length === 0) return noAnswer('none');
    const raw = await this.#askInTurn({
      ...request,
      question: mask(question),
      instructions: instructions && mask(instructions),
      context: context && textPortion(mask(context), room, (left) => `${left} more characters are not shown`),
      options: type === 'choice' ? [...new Set([...offered.map(({ sent }) => sent), noneOption])] : undefined,
    });
    return checkDecision(raw, request, offered);
  }

  async #askInTurn(request: DecisionRequest): Promise<RawDecision> {
    const { log, clock } = this.services;
    const { purpose, timeoutMs } = request;
    const startedAt = clock.now();
    const spent = () => clock.now() - startedAt;
    const hasDeadline = isPositive(timeoutMs);
    const whole = hasDeadline
      ? timeLimit(timeoutMs, request.signal, `decision timed out after ${timeoutMs} ms`)
      : request.signal;
    const tried: string[] = [];
    let isOver = whole?.aborted;
    for (const backend of this.backends) {
      if (isOver) break;
      if (isBound(request.bound) && backend.id !== routedBackend) continue;
      if (!attempt(() => backend.available(request))) continue;
      const signal = hasDeadline && whole ? whole : timeLimit(backendTimeoutMs, whole);
      const left = hasDeadline ? Math.max(1, timeoutMs - spent()) : undefined;
      try {
        const raw = await raceAbort(signal, backend.decide({ ...request, timeoutMs: left }, signal));
        if (tried.length > 0) log.info('decision answered by another way', { purpose, failed: tried, by: raw.by });
        return raw;
      } catch (error) {
        tried.push(backend.id);
        isOver = whole?.aborted || (hasDeadline && spent() >= timeoutMs - timerSlackMs);
        if (!isOver) log.warn('decision backend failed', { backend: backend.id, purpose, error: errorText(error) });
      }
    }
    if (!isOver) return noAnswer('none');
    if (!request.signal?.aborted) log.warn('decision timed out', { purpose, tried, ms: spent() });
    return noAnswer('timeout');
  }
}

function decisionBackends(services: Services): DecisionBackend[] {
  const { clock, catalog } = services;
  return [
    new DecisionClient(services),
    new ModelDecider(
      'codex-lean',
      ({ purpose, bound }) => leanPlanRunner(services, bound, leanTiers[purpose]),
      (request) => leanAvailable(services, request?.purpose),
      clock,
    ),
    new ModelDecider(
      routedBackend,
      ({ bound }) => structuredRunner(services, { bound }),
      () => catalog.index().available.length > 0,
      clock,
    ),
  ];
}

function noAnswer(by: 'none' | 'timeout' | 'stopped'): Decision {
  return { confidence: 0, by };
}

/** A caller's option, and how it went out: masked and trimmed. */
interface OfferedOption {
  own: string;
  sent: string;
}

/** Makes of whatever a backend said an answer to rely on. What does not answer the question has confidence 0. */
function checkDecision(raw: RawDecision, { type, explain }: DecisionRequest, offered: OfferedOption[]): Decision {
  const { by, value, score } = raw;
  const confidence = zeroToOne(raw.confidence);
  const unanswered = { confidence: 0, by };
  if (type === 'predicate') return typeof value === 'boolean' ? { value, confidence, by } : unanswered;
  if (type === 'score') return asNumber(score) === undefined ? unanswered : { score: zeroToOne(score), confidence, by };

  const ownOption = (said: unknown) => offered.find(({ sent }) => isSameOption(sent, asText(said)))?.own;
  const choice = ownOption(raw.choice);
  if (choice === undefined && !isSameOption(asText(raw.choice), noneOption)) return unanswered;
  const isSure = confidence >= sureFrom;
  const decision: Decision =
    choice === undefined
      ? { confidence, by, none: true, outcome: isSure ? 'none_fit' : 'unsure' }
      : { choice, confidence, by, outcome: isSure ? 'choice' : 'unsure' };
  if (!explain) return decision;

  const second = asObject(raw.second);
  const next = ownOption(second.choice);
  return dropUndefined({
    ...decision,
    reason: reasonText(raw.reason),
    second: next && next !== choice ? dropUndefined({ choice: next, reason: reasonText(second.reason) }) : undefined,
  });
}

function reasonText(said: unknown): string | undefined {
  return brief(asText(said), 300) || undefined;
}

/** A chat model as a decision backend. An unsure answer at low effort is asked once more, at medium. */
class ModelDecider implements DecisionBackend {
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
