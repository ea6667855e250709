import { attempt } from '../../../../common/attempt.ts';
import { errorText } from '../../../../common/errors.ts';
import type { JsonSchema } from '../../../../common/fields/json-schema.ts';
import {
  asNumber,
  asObject,
  asObjects,
  asText,
  type JsonObject,
  tryParseJson,
  wellFormedJson,
} from '../../../../common/json.ts';
import { assertPaidUseAllowed } from '../../../../common/models/accounts/paid-use.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import type { TokenUsage } from '../../../../common/models/model-call-error.ts';
import type { ModelTier } from '../../../../common/models/model-tiers.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import type { UsageLimits } from '../../../../common/records/account.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { redactTokens } from '../../../../common/redaction/redact-tokens.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { timeLimit } from '../../../../common/time/time-limit.ts';
import { readFile } from '../../../../machine/files/open-file.ts';
import { nearestEffort } from '../../../engines/shared/nearest-effort.ts';
import { visionLimits } from '../../../media/vision/image-info.ts';
import { prepareVisionImages } from '../../../media/vision/prepare-vision-images.ts';
import { modelFetch } from '../../../net/outgoing/model-fetch.ts';
import type { Services } from '../../../services.ts';
import { codexUsage } from '../../accounts/usage/codex-usage.ts';
import { planHeaders } from '../../http/account-headers.ts';
import { bodyChunks, readErrorBody } from '../../http/read-body.ts';
import { refusalIn } from '../../http/refusal-in.ts';
import { isBound, type WordsBound } from '../bound-words.ts';
import type { StructuredRequest, StructuredRunner } from '../structured-runner.ts';
import { type LeanCandidate, leanCandidates } from './lean-candidates.ts';
import { readPlanToken, refreshPlanLogin } from './plan-token.ts';

// Calls that must be fast skip the Codex engine and its process: one request goes straight to the ChatGPT plan.

const defaultTimeoutMs = 30 * secondMs;

const maxPictures = 4;
const maxDocuments = 4;
const charsPerDocument = 6000;
const charsInAll = 16_000;
const convertMs = 4000;
const maxAnswerBytes = 8 * mebibyte;
const failures = ['response.failed', 'response.incomplete', 'error'];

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
  const parts = await leanFileParts(services, files, fileLimit);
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

/** Starts the work a second time when it has not answered after `hedgeMs`. The first answer ends the other attempt. */
async function hedgedAttempts<T>(
  work: (signal: AbortSignal) => Promise<T>,
  hedgeMs: number,
  signal: AbortSignal,
): Promise<T> {
  const over = new AbortController();
  const joined = AbortSignal.any([signal, over.signal]);
  let hedge: NodeJS.Timeout | undefined;
  const firstAnswer = new Promise<T>((resolve, reject) => {
    const errors: unknown[] = [];
    let started = 0;
    const start = () => {
      started++;
      work(joined).then(resolve, (error) => {
        if (errors.push(error) === started) reject(errors[0]);
      });
    };
    hedge = setTimeout(start, hedgeMs).unref();
    start();
  });
  try {
    return await raceAbort(signal, firstAnswer);
  } finally {
    clearTimeout(hedge);
    over.abort();
  }
}

type LeanPart = { type: 'input_text'; text: string } | { type: 'input_image'; image_url: string };

/** Stored files as parts of a lean request. What cannot be shown is named, so that the model knows it is there. */
async function leanFileParts(services: Services, fileIds: string[], limit: AbortSignal): Promise<LeanPart[]> {
  const { files, secrets, clock } = services;
  const deadline = clock.now() + convertMs;
  const textPart = (text: string): LeanPart => ({ type: 'input_text', text: secrets.redact(text) });
  let [pictures, documents, charsLeft] = [0, 0, charsInAll];

  async function picture({ id, name, mime, size }: StoredFile): Promise<LeanPart> {
    if (++pictures > maxPictures) return textPart(`(Picture "${name}" is attached too, not shown here.)`);
    const path = await files.local(id).catch(() => undefined);
    if (!path) return textPart(`(Picture "${name}" is attached, its bytes are not here.)`);
    const [image] = await prepareVisionImages(services, [{ path, mime }], Math.max(0, deadline - clock.now()));
    const shown = image?.type === 'image' ? image : undefined;
    if (!shown && size > visionLimits.passBytes) return textPart('(One attached picture is too large to show here.)');
    const bytes = shown && (await readFile(shown.path).catch(() => undefined));
    if (!shown || !bytes) return textPart('(One attached picture could not be read.)');
    return { type: 'input_image', image_url: `data:${shown.mime};base64,${bytes.toString('base64')}` };
  }

  async function document({ id, name, mime }: StoredFile): Promise<LeanPart> {
    const allowance = Math.min(charsPerDocument, charsLeft);
    if (documents >= maxDocuments || allowance <= 0)
      return textPart(`(File "${name}" is attached too, not shown here.)`);
    // Read well beyond the allowance: a secret that the cut halves could no longer be masked.
    const read = await files.text(id, 2 * charsInAll).catch(() => undefined);
    if (!read) return textPart(`(File "${name}" (${mime}) is attached, its content is not readable here.)`);
    const text = secrets.redact(read);
    const shown = firstChars(text, allowance);
    documents++;
    charsLeft -= shown.length;
    return textPart(`Document "${name}":\n${shown}${shown.length < text.length ? '\n(cut here)' : ''}`);
  }

  const parts: LeanPart[] = [];
  for (const file of fileIds.flatMap((id) => files.get(id) ?? [])) {
    const reading = file.mime.startsWith('image/') ? picture(file) : document(file);
    const isLate = () => textPart(`(File "${file.name}" is attached too, and could not be read in time.)`);
    parts.push(await raceAbort(limit, reading).catch(isLate));
  }
  return parts;
}

/** One request to the plan, and a second one after a refused token was renewed. */
async function postLeanRequest(
  services: Services,
  { account, model }: LeanCandidate,
  body: string,
  signal: AbortSignal,
): Promise<LeanReply> {
  const { accounts, settings, clock, outside } = services;
  for (let pass = 1; ; pass++) {
    const login = await readPlanToken(services, account);
    assertPaidUseAllowed(settings, accounts.get(account.id), 'helper call', { now: clock.now(), model: model.model });
    const response = await modelFetch(outside)(`${outside.addresses.chatGpt}/backend-api/codex/responses`, {
      method: 'POST',
      headers: {
        ...planHeaders(login),
        'Content-Type': 'application/json',
        Accept: 'text/event-stream',
        originator: 'tamsel',
      },
      body,
      signal,
    });
    const limits = headerLimits(response.headers, clock.now());
    if (limits) attempt(() => accounts.updateLimits(account.id, limits));
    if (response.ok) return readLeanStream(await readWhole(response));
    const said = await readErrorBody(response);
    if (response.status === 401 && pass === 1 && (await refreshPlanLogin(services, account))) continue;
    services.catalog.hearRefusal(account, model.model, refusalIn(said, clock.now()));
    throw new Error(`HTTP ${response.status}: ${firstChars(redactTokens(said, [login.token, login.accountId]), 200)}`);
  }
}

async function readWhole(response: Response): Promise<string> {
  const chunks: Uint8Array[] = [];
  for await (const chunk of bodyChunks(response, maxAnswerBytes)) chunks.push(chunk);
  return Buffer.concat(chunks).toString('utf8');
}

function headerLimits(headers: Headers, now: number): UsageLimits | undefined {
  const windowOf = (name: string) => {
    const figure = (part: string) => Number.parseFloat(headers.get(`x-codex-${name}-${part}`) ?? '');
    const resetsAt = figure('reset-at');
    return {
      // A plan in extra usage reports more than 100 %, a reading that must not be dropped as invalid.
      usedPercent: Math.min(100, figure('used-percent')),
      windowDurationMins: figure('window-minutes'),
      resetsAt: resetsAt > 0 ? resetsAt : undefined,
    };
  };
  const limits = codexUsage({ rateLimits: { primary: windowOf('primary'), secondary: windowOf('secondary') } }, now);
  return limits && { ...limits, partial: true };
}

interface LeanReply {
  text: string;
  usage: TokenUsage;
}

function readLeanStream(body: string): LeanReply {
  let deltas = '';
  let items = '';
  for (const line of body.split('\n')) {
    const event = asObject(line.startsWith('data:') ? tryParseJson(line.slice(5)) : undefined);
    const type = asText(event.type);
    const item = asObject(event.item);
    if (failures.includes(type)) throw new Error(type);
    if (type === 'response.output_text.delta') deltas += asText(event.delta);
    if (type === 'response.output_item.done' && item.type === 'message') {
      for (const part of asObjects(item.content)) items += asText(part.text);
    }
    if (type !== 'response.completed') continue;
    const text = deltas || items;
    if (!text.trim()) throw new Error('an answer without text');
    return { text, usage: readUsage(asObject(asObject(event.response).usage)) };
  }
  throw new Error('the answer ended early');
}

function readUsage(usage: JsonObject): TokenUsage {
  return {
    inputTokens: asNumber(usage.input_tokens) ?? 0,
    cachedInputTokens: asNumber(asObject(usage.input_tokens_details).cached_tokens) ?? 0,
    outputTokens: asNumber(usage.output_tokens) ?? 0,
  };
}
