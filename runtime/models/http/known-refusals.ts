import { clamp } from '../../../common/clamp.ts';
import type { ErrorData } from '../../../common/errors.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { ProviderError } from './provider-error.ts';
import { creditUsedUpError } from './status-error.ts';

const noTools = 'This model takes no tools, and agents work with tools. Choose another model.';

/** Refusals whose status says too little or the wrong thing; the first match counts. */
const refusals: [RegExp, (match: RegExpExecArray, now: number) => ErrorData][] = [
  [/^(?:insufficient_quota|credit_balance_exhausted|Arrearage)$/, creditUsedUpError],
  [/^Your credit balance is too low/, creditUsedUpError],
  [/used all available credits or reached its monthly spending limit/, creditUsedUpError],
  [
    /^Key limit exceeded|^You have reached your specified API usage limits\.(?: You will regain access on (\d{4}-\d\d-\d\d) at (\d\d:\d\d) UTC)?/,
    ([, day, time], now) => ({
      code: 'rate_limited',
      message: `This key has reached the spending limit that is set for it at its provider${day ? `, until ${day}` : ''}. Raise the limit there; until then another model goes on, where there is one.`,
      // The person may raise the limit before.
      retryAfterMs: day ? clamp(Date.parse(`${day}T${time}Z`) - now, 0, dayMs) : dayMs,
    }),
  ],
  [
    /^Request too large for model .* on tokens per min(?:ute)? \(TPM\): Limit (\d+), Requested (\d+)/,
    ([, limit, needed]) => ({
      code: 'unavailable',
      message: `This account takes at most ${thousands(limit)} tokens a minute, and this request has ${thousands(needed)}, so it can never pass. Choose a paid plan with the provider, or a model of another account.`,
      details: { request: true },
    }),
  ],
  [
    /^tool_use_failed$/,
    () => ({
      code: 'internal',
      message: 'The model wrote a tool call that its provider could not read. Retry, or choose another model.',
      details: { onceMore: true },
    }),
  ],
  [
    /--enable-auto-tool-choice/,
    () =>
      setup(
        'This vLLM server takes no tools, and agents work with tools. Fix: restart vLLM with --enable-auto-tool-choice and --tool-call-parser <the parser for this model>.',
      ),
  ],
  [
    /does not support tools|No endpoints found that support tool use/,
    () => ({ code: 'bad_request', message: noTools, details: { declined: true } }),
  ],
  [
    /Jinja Exception|conversation roles must alternate/,
    () =>
      setup(
        'The chat template of this local model does not take an agent’s conversation. Choose another model, or a newer build of this one.',
      ),
  ],
  [
    /^Your organization must be verified/,
    () =>
      setup(
        'OpenAI offers this model only to verified organisations. Verify yours at platform.openai.com (Settings › Organization), or choose another model.',
      ),
  ],
];

export function knownRefusal({ code, message }: ProviderError, now: number): ErrorData | undefined {
  for (const [pattern, errorFor] of refusals) {
    const match = pattern.exec(code) ?? pattern.exec(message);
    if (match) return errorFor(match, now);
  }
  return undefined;
}

/** The person has to change something first; no other account is tried. */
function setup(message: string): ErrorData {
  return { code: 'bad_request', message, details: { setup: true } };
}

function thousands(digits = ''): string {
  return Number(digits).toLocaleString('en-US');
}
