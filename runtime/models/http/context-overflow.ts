import { asText, isPlainObject } from '../../../common/json.ts';

export type LocalServer = 'llamacpp' | 'lmstudio' | 'vllm';

export interface ContextOverflow {
  by?: LocalServer;
  /** The server's context size in tokens. */
  held?: number;
  needed?: number;
  /** `needed` is a lower bound. */
  atLeast?: boolean;
}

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

/** Nothing for an error body that tells of something else. */
export function contextOverflowFacts(body: unknown): ContextOverflow | undefined {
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
