import {
  asNumber,
  asObject,
  asObjects,
  asText,
  isGiven,
  isPlainObject,
  type JsonObject,
} from '../../../../common/json.ts';
import { ModelCallError, type TokenUsage } from '../../../../common/models/model-call-error.ts';
import type { LocalServerKind } from '../../../models/http/context-size-error.ts';
import { errorInAnswer } from '../../../models/http/error-from-response.ts';
import { sseEvents } from '../../../models/http/sse-events.ts';
import type { Emit } from '../api-conversation.ts';
import { addDetail } from '../services/kept-thoughts.ts';
import { type StreamedCall, StreamedCalls } from './streamed-calls.ts';

const maxCostUsd = 10_000;

export interface Completion {
  text: string;
  /** What the model thought, as far as the service shows it. */
  thought: string;
  /** OpenRouter's form of the thoughts. */
  details: JsonObject[];
  calls: StreamedCall[];
  finishReason?: string;
  usage?: TokenUsage;
}

/** Reads one streamed chat completion. */
export async function readCompletion(
  response: Response,
  { provider, ...server }: { provider: string; kind?: LocalServerKind; isOwn?: boolean },
  emit: Emit,
): Promise<Completion> {
  const completion: Completion = { text: '', thought: '', details: [], calls: [] };
  const calls = new StreamedCalls();
  for await (const { data } of sseEvents(response)) {
    if (data === '[DONE]') {
      // Some servers give no reason for the end, but do say that it is one.
      if (completion.text) completion.finishReason ||= 'stop';
      break;
    }
    const event = asObject(data);
    // Google sends its errors in a list.
    if (Array.isArray(data) || isGiven(event.error) || event.object === 'error') {
      throw new ModelCallError(errorInAnswer(data, server));
    }
    const [choice = {}] = asObjects(event.choices);
    const usage = [event.usage, choice.usage, asObject(event.x_groq).usage].find(isPlainObject);
    if (usage) completion.usage = compatibleUsage(usage, provider);
    completion.finishReason = asText(choice.finish_reason) || completion.finishReason;
    // An answer that did not stream has a message.
    const delta = asObject(choice.delta ?? choice.message);
    const { text, thought } = saidIn(delta);
    completion.thought += thought;
    if (thought) emit({ type: 'reasoning', delta: thought });
    completion.text += text;
    if (text) emit({ type: 'text', delta: text });
    for (const piece of asObjects(delta.reasoning_details)) addDetail(completion.details, piece);
    for (const piece of asObjects(delta.tool_calls)) calls.add(piece);
  }
  return { ...completion, calls: calls.all };
}

/** Content may come as a list of parts, with the thoughts among them. A refusal may be all that is said. */
function saidIn({ content, refusal, reasoning, reasoning_content }: JsonObject): { text: string; thought: string } {
  const textOf = (value: unknown): string =>
    asText(value) ||
    asObjects(value)
      .map((part) => asText(part.text))
      .join('');
  const thoughts = asObjects(content).map((part) => textOf(part.thinking));
  const thought = typeof reasoning_content === 'string' ? reasoning_content : asText(reasoning);
  return { text: textOf(content) || asText(refusal), thought: thought || thoughts.join('') };
}

function compatibleUsage(usage: JsonObject, provider: string): TokenUsage {
  const costUsd = provider === 'openrouter' ? openRouterCost(usage) : undefined;
  const cached = [
    asObject(usage.prompt_tokens_details).cached_tokens,
    usage.prompt_cache_hit_tokens,
    usage.cached_tokens,
  ];
  const cachedInputTokens = cached.map(asNumber).find(Boolean);
  return {
    inputTokens: asNumber(usage.prompt_tokens) ?? 0,
    outputTokens: asNumber(usage.completion_tokens) ?? 0,
    ...(cachedInputTokens && { cachedInputTokens }),
    ...(costUsd !== undefined && { costUsd }),
  };
}

/** With the person's own key at the model's maker, `cost` is only OpenRouter's fee. */
function openRouterCost(usage: JsonObject): number | undefined {
  const cost = asNumber(usage.cost);
  if (cost === undefined || cost < 0) return undefined;
  const upstream = usage.is_byok === true ? asNumber(asObject(usage.cost_details).upstream_inference_cost) : 0;
  const total = cost + Math.max(0, upstream ?? 0);
  return total <= maxCostUsd ? total : undefined;
}
