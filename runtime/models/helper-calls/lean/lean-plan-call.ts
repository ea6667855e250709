import { attempt } from '../../../../common/attempt.ts';
import { errorText } from '../../../../common/errors.ts';
import type { JsonSchema } from '../../../../common/fields/json-schema.ts';
import { wellFormedJson } from '../../../../common/json.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import type { ModelTier } from '../../../../common/models/model-tiers.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { timeLimit } from '../../../../common/time/time-limit.ts';
import { nearestEffort } from '../../../engines/shared/nearest-effort.ts';
import type { Services } from '../../../services.ts';
import { isBound, type WordsBound } from '../bound-words.ts';
import type { StructuredRequest, StructuredRunner } from '../structured-runner.ts';
import { hedgedAttempts } from './hedged-attempts.ts';
import { leanCandidates } from './lean-candidates.ts';
import type { LeanPart } from './lean-file-parts.ts';
import { leanFileParts } from './lean-file-parts.ts';
import { postLeanRequest } from './post-lean-request.ts';
import type { LeanReply } from './read-lean-stream.ts';

// Calls that must be fast skip the Codex engine and its process: one request goes straight to the ChatGPT plan.

const defaultTimeoutMs = 30 * secondMs;

export interface LeanRequest
  extends Pick<StructuredRequest, 'purpose' | 'system' | 'files' | 'schema' | 'effort' | 'signal'> {
  /** Where the words that it carries may go. Whatever holds them keeps them from this call. */
  bound: WordsBound;
  input: string;
  tier?: ModelTier;
  timeoutMs?: number;
  /** After this time without an answer the request is sent a second time. */
  hedgeMs?: number;
}

interface LeanAnswer extends LeanReply {
  modelId: string;
  effort: Effort;
  efforts: Effort[];
  ms: number;
}

/** Nothing when no plan login could answer. Throws only when the caller's signal fired. */
export async function leanPlanCall(services: Services, request: LeanRequest): Promise<LeanAnswer | undefined> {
  const { clock, log, secrets } = services;
  const {
    purpose,
    tier = 'strong',
    timeoutMs = defaultTimeoutMs,
    effort: asked = 'low',
    files = [],
    hedgeMs,
  } = request;
  if (isBound(request.bound)) return undefined;
  const candidates = attempt(() => leanCandidates(services, tier)) ?? [];
  if (candidates.length === 0) return undefined;
  const startedAt = clock.now();
  const signal = timeLimit(timeoutMs, request.signal);
  const fileLimit = timeLimit(Math.min(4 * secondMs, Math.ceil(timeoutMs / 4)), request.signal);
  const parts = await raceAbort(fileLimit, leanFileParts(services, files)).catch(() => []);
  const content: LeanPart[] = [{ type: 'input_text', text: secrets.redact(request.input) }, ...parts];
  const prompt = { system: secrets.redact(request.system), content, schema: request.schema };

  for (const candidate of candidates) {
    if (signal.aborted) break;
    const { id: modelId, model, efforts } = candidate.model;
    const effort = nearestEffort(asked, efforts) ?? asked;
    const body = wellFormedJson(leanRequestBody(model, effort, prompt));
    const send = (until: AbortSignal) => postLeanRequest(services, candidate, body, until);
    try {
      const reply = await (hedgeMs === undefined
        ? raceAbort(signal, send(signal))
        : hedgedAttempts(send, hedgeMs, signal));
      const ms = clock.now() - startedAt;
      log.info('lean call', { purpose, model: modelId, ...reply.usage, files: files.length, ms });
      return { ...reply, modelId, effort, efforts, ms };
    } catch (error) {
      request.signal?.throwIfAborted();
      log.warn('lean call failed', { purpose, model: modelId, error: errorText(error) || 'unknown' });
    }
  }
  request.signal?.throwIfAborted();
  return undefined;
}

/** The lean call as a runner. It leaves part of a deadline to whoever is asked after it. */
export function leanPlanRunner(services: Services, bound: WordsBound, tier?: ModelTier): StructuredRunner {
  return async ({ prompt, deadlineMs, ...request }) => {
    const timeoutMs = deadlineMs === undefined ? undefined : Math.min(defaultTimeoutMs, Math.ceil(deadlineMs * 0.6));
    const answer = await leanPlanCall(services, {
      ...request,
      bound,
      input: prompt,
      timeoutMs,
      tier,
    });
    if (!answer) throw new Error('the ChatGPT plan gave no answer');
    const { text, modelId, effort, efforts, usage } = answer;
    return { text, by: modelId, effort, efforts, usage };
  };
}

function leanRequestBody(
  model: string,
  effort: Effort,
  { system, content, schema }: { system: string; content: LeanPart[]; schema?: JsonSchema },
) {
  return {
    model,
    instructions: system,
    input: [{ type: 'message', role: 'user', content }],
    tools: [],
    store: false,
    stream: true,
    reasoning: { effort },
    text: schema && { format: { type: 'json_schema', name: 'answer', schema, strict: false } },
  };
}
