import { dropUndefined } from '../../../common/columns.ts';
import type { ErrorData } from '../../../common/errors.ts';
import { asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { isNearbyUrl } from '../../../common/models/server-base-url.ts';

const maxMessageLength = 2000;
const maxTokens = 100_000_000;

/** How each server says it; the first match counts. `plusOne` marks a count that leaves out the answer's first token. */
const overflowTexts: [LocalServer, RegExp][] = [
  ['llamacpp', /^\s*context size has been exceeded\.?\s*$/i],
  [
    'vllm',
    /prompt \(length (?<needed>\d+)\) (?<plusOne>plus) the number of requested output tokens \((?<atLeast>at least) 1\) is longer than the maximum model length of (?<held>\d+)/i,
  ],
  [
    'llamacpp',
    /(?:request \((?<needed>\d+) tokens\) )?exceeds the available context size(?: \((?<held>\d+) tokens\))?, try increasing it/i,
  ],
  ['llamacpp', /input \((?<needed>\d+) tokens\) is larger than the max context size \((?<held>\d+) tokens\)/i],
  [
    'lmstudio',
    /keep the first (?<needed>\d+) tokens when context (?:the )?overflows.{0,80}context length of only (?<held>\d+) tokens/is,
  ],
  [
    'lmstudio',
    /tokens to keep from the initial prompt is greater than the context length(?:\s*\(n_keep:\s*(?<needed>\d+)\s*>=?\s*n_ctx:\s*(?<held>\d+)\s*\))?/i,
  ],
  [
    'vllm',
    /maximum context length is (?<held>\d+) tokens\.? However, your prompt contains (?<atLeast>at least )?(?<needed>\d+) input tokens/i,
  ],
  ['vllm', /maximum context length is (?<held>\d+) tokens\.? However, you requested (?<needed>\d+) tokens/i],
  ['vllm', /maximum context length is (?<held>\d+) tokens and your request has (?<needed>\d+) input tokens/i],
  ['vllm', /maximum context length is (?<held>\d+) tokens\.? However, your prompt contains \d+ characters/i],
  ['vllm', /prompt \(length (?<needed>\d+)\) is longer than the maximum model length of (?<held>\d+)/i],
];

const hostedOverflow =
  /prompt is too long(?:: (?<needed>\d+) tokens > (?<held>\d+) maximum)?|exceeds? (?:the )?context (?:limit|window)|exceeds the maximum number of tokens|maximum (?:context|prompt) length is/i;

export type LocalServerKind = LocalServer | 'compatible';

/** The tokens that a context must have left for the answer. */
export const answerRoom = 8192;

const contextSizes = [16_384, 32_768, 65_536, 131_072];

/** For each server: the advice with a size, then without one. */
const fixes: Record<LocalServerKind, [string, string]> = {
  llamacpp: ['restart llama.cpp with --ctx-size <size> (or larger)', 'restart llama.cpp with a larger --ctx-size'],
  vllm: ['restart vLLM with --max-model-len <size> (or larger)', 'restart vLLM with a larger --max-model-len'],
  lmstudio: [
    'reload the model in LM Studio with a context length of <size> (or larger)',
    'reload the model in LM Studio with a larger context length',
  ],
  compatible: [
    'start the model server with a context of <size> tokens (or larger)',
    'start the model server with a larger context',
  ],
};

/** A server whose context the person sets. Ollama is none: the engine sets its context itself. */
export function localServerKind(provider: string, baseUrl: string): LocalServerKind | undefined {
  if (provider === 'llamacpp' || provider === 'lmstudio' || provider === 'vllm') return provider;
  return provider === 'compatible' && isNearbyUrl(baseUrl) ? provider : undefined;
}

/** Advice for the person, when the error body of a local server tells of an overflow. */
export function contextSizeError(body: unknown, kind: LocalServerKind | undefined): ErrorData | undefined {
  const overflow = contextOverflowFacts(body);
  if (!kind || !overflow) return undefined;
  return {
    code: 'bad_request',
    message: contextErrorText(overflow, kind),
    details: { setup: true, ...overflowDetails(body) },
  };
}

/** What makes the turn runner fold the agent's context and try again. */
export function overflowDetails(body: unknown): JsonObject | undefined {
  const facts = contextOverflowFacts(body);
  return facts && { overflow: dropUndefined({ held: facts.held, needed: facts.needed }) };
}

function contextErrorText(overflow: ContextOverflow, kind: LocalServerKind): string {
  const [withSize, withoutSize] = fixes[kind === 'compatible' ? (overflow.by ?? kind) : kind];
  const size = suggestedContextSize(overflow);
  return `${finding(overflow)} Fix: ${size ? withSize.replace('<size>', String(size)) : withoutSize}.`;
}

function suggestedContextSize({ needed, held = 0 }: ContextOverflow): number | undefined {
  return needed ? contextSizes.find((size) => size >= needed + answerRoom && size > held) : undefined;
}

function finding({ held, needed, atLeast }: ContextOverflow): string {
  if (!held) return "Your local model's context is too small for this request.";
  const need = needed ? `needs ${atLeast ? 'at least ' : ''}${needed.toLocaleString('en-US')}` : 'does not fit';
  return `Your local model has a context of ${held.toLocaleString('en-US')} tokens; this request ${need}.`;
}

type LocalServer = 'llamacpp' | 'lmstudio' | 'vllm';

interface ContextOverflow {
  by?: LocalServer;
  /** The server's context size in tokens. */
  held?: number;
  needed?: number;
  /** `needed` is a lower bound. */
  atLeast?: boolean;
}

/** Nothing for an error body that tells of something else. */
function contextOverflowFacts(body: unknown): ContextOverflow | undefined {
  if (!isPlainObject(body)) return undefined;
  const given = typeof body.error === 'string' ? { message: body.error } : body.error;
  const error = isPlainObject(given) ? given : body;
  if (error.type === 'exceed_context_size_error') {
    return { by: 'llamacpp', held: tokenCount(error.n_ctx), needed: tokenCount(error.n_prompt_tokens) };
  }
  const message = asText(error.message).slice(0, maxMessageLength);
  for (const [by, pattern] of overflowTexts) {
    const match = pattern.exec(message);
    if (!match) continue;
    const { held, needed, atLeast, plusOne } = match.groups ?? {};
    const count = tokenCount(needed);
    return { by, held: tokenCount(held), needed: count && plusOne ? count + 1 : count, atLeast: Boolean(atLeast) };
  }
  const hosted = hostedOverflow.exec(message);
  if (hosted) return { held: tokenCount(hosted.groups?.held), needed: tokenCount(hosted.groups?.needed) };
  return error.code === 'context_length_exceeded' ? {} : undefined;
}

function tokenCount(value: unknown): number | undefined {
  const count = typeof value === 'string' && /^\d{1,9}$/.test(value) ? Number(value) : value;
  return typeof count === 'number' && Number.isInteger(count) && count >= 1 && count <= maxTokens ? count : undefined;
}
