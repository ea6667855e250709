import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import { asNumber, asObject, asText } from '../../../common/json.ts';
import { textPortion } from '../../../common/portion.ts';
import { raceAbort } from '../../../common/race-abort.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { isPositive, timeLimit } from '../../../common/time/time-limit.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { isBound } from '../helper-calls/bound-words.ts';
import { leanAvailable, leanTiers } from '../helper-calls/lean/lean-candidates.ts';
import { leanPlanRunner } from '../helper-calls/lean/lean-plan-call.ts';
import { structuredRunner } from '../helper-calls/structured-runner.ts';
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
import { ModelDecider } from './model-decider.ts';

/** The only backend that can keep to the models which some words are for. */
const routedBackend = 'llm';
const defaultContextChars = 12_000;
const maxContextChars = 40_000;
/** A backend that was told the time left may give up this much before the deadline's own timer fires. */
const timerSlackMs = 50;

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
