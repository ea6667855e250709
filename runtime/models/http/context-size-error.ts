import { dropUndefined } from '../../../common/columns.ts';
import type { ErrorData } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { isNearbyUrl } from '../../../common/models/server-base-url.ts';
import { type ContextOverflow, contextOverflowFacts, type LocalServer } from './context-overflow.ts';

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
