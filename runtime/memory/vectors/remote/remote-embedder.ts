import { setTimeout as sleep } from 'node:timers/promises';
import type { JsonObject } from '../../../../common/json.ts';
import { asNumber, asObject, asObjects, wellFormedJson } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { timeLimit } from '../../../../common/time/time-limit.ts';
import { accountHeaders } from '../../../models/http/account-headers.ts';
import { discardBody, readModelJson } from '../../../models/http/read-body.ts';
import { isRedirect } from '../../../net/outgoing/redirects.ts';
import type { ModelFetch } from '../../../net/outgoing/stream-fetch.ts';
import type { Embedder, EmbedPurpose } from '../embedder.ts';
import { normalizeVector } from '../vector-math.ts';

const reducedDimensionModels =
  /qwen3-embedding|text-embedding-3-(?:small|large)|gemini-embedding|jina-embeddings-v[45]/i;
const reducedDimensions = 512;
const queryInstruction =
  'Instruct: Given a question or work context, retrieve relevant messages, notes, files or tool results\nQuery:';
const retryAfterMs = 250;
const maxAnswerBytes = 16 * mebibyte;

export interface EmbeddingUsage {
  tokens: number;
  costUsd?: number;
}

interface RemoteSettings {
  provider: string;
  baseUrl: string;
  model: string;
  remote: boolean;
  /** Local servers often refuse the field; their vectors are cut here. */
  sendDimensions: boolean;
  fetch: ModelFetch;
  signal?: AbortSignal;
  apiKey(): Promise<string | undefined>;
  /** Runs before every request, and throws to forbid it. */
  beforeDispatch(): void;
  onUsage(usage: EmbeddingUsage): void;
}

/** A model behind an OpenAI-compatible embeddings endpoint. */
export class RemoteEmbedder implements Embedder {
  readonly id: string;
  readonly batch = 32;
  readonly remote: boolean;
  readonly #dimensions?: number;

  constructor(private readonly settings: RemoteSettings) {
    const { provider, model, remote } = settings;
    this.#dimensions = reducedDimensionModels.test(model) ? reducedDimensions : undefined;
    this.id = `${provider}:${model}${this.#dimensions ? `:d${this.#dimensions}` : ''}`;
    this.remote = remote;
  }

  async embed(texts: readonly string[], purpose: EmbedPurpose): Promise<Float32Array[]> {
    const { model, sendDimensions, onUsage } = this.settings;
    const instructed = purpose === 'query' && /qwen3-embedding/i.test(model);
    const input = instructed ? texts.map((text) => `${queryInstruction} ${text}`) : texts;
    const response = await this.#post({ model, input, dimensions: sendDimensions ? this.#dimensions : undefined });
    if (!response.ok) {
      await discardBody(response);
      throw new Error(`The embedding server answered ${response.status}.`);
    }
    const answer = asObject(await readModelJson(response, maxAnswerBytes));
    // An answer that cannot be used is billed all the same.
    const usage = asObject(answer.usage);
    const tokens = asNumber(usage.total_tokens) ?? asNumber(usage.prompt_tokens);
    if (tokens !== undefined) onUsage({ tokens, costUsd: asNumber(usage.cost) ?? asNumber(usage.estimated_cost) });

    const entries = asObjects(answer.data).sort((a, b) => (asNumber(a.index) ?? 0) - (asNumber(b.index) ?? 0));
    if (entries.length !== texts.length)
      throw new Error('The embedding server answered with the wrong number of vectors.');
    return entries.map(({ embedding }) => {
      const values: unknown[] = Array.isArray(embedding) ? embedding.slice(0, this.#dimensions) : [];
      return normalizeVector(new Float32Array(values.map((value) => asNumber(value) ?? 0)));
    });
  }

  async #post(json: JsonObject): Promise<Response> {
    const { baseUrl, apiKey, beforeDispatch, fetch } = this.settings;
    const key = await apiKey();
    const headers = { 'content-type': 'application/json', ...accountHeaders(key) };
    for (let mayRetry = true; ; mayRetry = false) {
      beforeDispatch();
      const signal = timeLimit(minuteMs, this.settings.signal);
      try {
        const response = await fetch(embeddingsUrl(baseUrl), {
          method: 'POST',
          headers,
          body: wellFormedJson(json),
          signal,
        });
        if (!isRedirect(response.status)) return response;
        await discardBody(response);
        throw new Error('A redirect is not followed.');
      } catch (cause) {
        if (!mayRetry || signal.aborted) throw new Error('The embedding server could not be reached.', { cause });
      }
      await sleep(retryAfterMs);
    }
  }
}

export function embeddingsUrl(baseUrl: string): string {
  const base = withoutEnd(baseUrl, /\//);
  return /\/(?:v\d[a-z\d]*|openai)$/i.test(new URL(base).pathname) ? `${base}/embeddings` : `${base}/v1/embeddings`;
}
