import { clamp } from '../../../common/clamp.ts';
import type { ErrorData } from '../../../common/errors.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import type { ProviderError } from './provider-error.ts';
import { cannotLoad, noSuchModel, notForThisKey, refusedModel } from './refused-model.ts';
import { creditUsedUpError } from './status-error.ts';

/** A server of the person's own: what it said may be shown, where it said anything. */
export interface OwnServer {
  words: string;
}

interface Told {
  now: number;
  own?: OwnServer;
}

const noTools = 'This model takes no tools, and agents work with tools. Choose another model.';
const noPictures = 'This model cannot look at pictures. Choose another model for them.';
const maxMessageLength = 2000;
/** Memory may be free by then, or a model loaded. */
const loadAgainMs = 10 * minuteMs;

/**
 * Refusals whose status says too little or the wrong thing; the first match counts. Each `details` says what follows:
 * `setup`, the person must change something; `request`, the account is not to blame; `refused`, it cannot run this model, and
 * why; `cutOff`, what was written stays, and only the person asks for the rest.
 */
const refusals: [RegExp, (match: RegExpExecArray, told: Told) => ErrorData][] = [
  [/^(?:insufficient_quota|credit_balance_exhausted|Arrearage)$/, creditUsedUpError],
  [/^Your credit balance is too low/, creditUsedUpError],
  [/^Your team\b.*used all available credits or reached its monthly spending limit/, creditUsedUpError],
  [
    /^Key limit exceeded|^You have reached your specified API usage limits\.(?: You will regain access on (\d{4}-\d\d-\d\d) at (\d\d:\d\d) UTC)?/,
    ([, day, time], { now }) => ({
      code: 'rate_limited',
      message: `This key has reached the spending limit that is set for it at its provider${day ? `, until ${day}` : ''}. Raise the limit there; until then another model goes on, where there is one.`,
      // The person may raise the limit before.
      retryAfterMs: day ? clamp(Date.parse(`${day}T${time}Z`) - now, 0, dayMs) : dayMs,
      details: { unpaid: 'cap' },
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
      refusedModel(
        'OpenAI offers it only to verified organisations. Verify yours at platform.openai.com (Settings › Organization), or choose another model',
      ),
  ],
  [
    /support image input|image_url is only supported|image input is not supported|does not support images|not a multimodal model|unknown variant `image_url`|missing data required for image input/i,
    () => ({ code: 'bad_request', message: noPictures, details: { declined: true } }),
  ],
  [
    /^(?:invalid_image_format|image_parse_error)$|^Could not process image|^Unable to process input image|image exceeds .* maximum|image dimensions exceed/i,
    () => ({
      code: 'bad_request',
      message:
        'The model’s service could not read a picture here. Send it smaller, as JPEG or PNG, or choose another model.',
    }),
  ],
  [
    /^(?:moderation_blocked|content_policy_violation)$|rejected by the safety system|requires moderation and your input was flagged/i,
    () => ({
      code: 'forbidden',
      message: 'The safety rules of the model’s provider refused this. Word it differently, or choose another model.',
    }),
  ],
  [
    cannotLoad,
    (_, { own }) =>
      refusedModel(
        own
          ? `its server says “${own.words}”. Choose another model, or mend it there`
          : 'its server could not load it. Choose another model',
        loadAgainMs,
      ),
  ],
  [
    noSuchModel,
    (_, { own }) =>
      own
        ? refusedModel('its server no longer has it. Download or load it there, or choose another model')
        : notForThisKey(),
  ],
];

export function knownRefusal({ code, message }: ProviderError, told: Told): ErrorData | undefined {
  const said = message.slice(0, maxMessageLength);
  for (const [pattern, errorFor] of refusals) {
    const match = pattern.exec(code) ?? pattern.exec(said);
    if (match) return errorFor(match, told);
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
