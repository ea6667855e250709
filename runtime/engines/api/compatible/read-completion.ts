import { asNumber, asObject, asObjects, asText, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { ModelCallError, type TokenUsage } from '../../../../common/models/model-call-error.ts';
import { contextSizeError, type LocalServerKind } from '../../../models/http/context-size-error.ts';
import { sseEvents } from '../../../models/http/sse-events.ts';
import { engineErrors } from '../../contract/engine-errors.ts';
import type { Emit } from '../api-conversation.ts';

const maxCostUsd = 10_000;

export interface StreamedCall {
  id: string;
  name: string;
  arguments: string;
}

interface Completion {
  text: string;
  /** By position, in the order in which they began. */
  calls: Map<number, StreamedCall>;
  finishReason?: string;
  usage?: TokenUsage;
}

/** Reads one streamed chat completion. */
export async function readCompletion(
  response: Response,
  { provider, kind }: { provider: string; kind?: LocalServerKind },
  emit: Emit,
): Promise<Completion> {
  const completion: Completion = { text: '', calls: new Map() };
  for await (const { data } of sseEvents(response)) {
    if (data === '[DONE]') break;
    const { error, usage, choices } = asObject(data);
    if (isPlainObject(error) || (kind && typeof error === 'string')) {
      throw new ModelCallError(contextSizeError(data, kind) ?? engineErrors.failed());
    }
    if (isPlainObject(usage)) completion.usage = compatibleUsage(usage, provider);
    const [choice = {}] = asObjects(choices);
    completion.finishReason = asText(choice.finish_reason) || completion.finishReason;
    const delta = asObject(choice.delta);
    const thought = typeof delta.reasoning_content === 'string' ? delta.reasoning_content : asText(delta.reasoning);
    if (thought) emit({ type: 'reasoning', delta: thought });
    const piece = asText(delta.content);
    completion.text += piece;
    if (piece) emit({ type: 'text', delta: piece });
    for (const update of asObjects(delta.tool_calls)) updateCall(completion.calls, update);
  }
  return completion;
}

function updateCall(calls: Map<number, StreamedCall>, update: JsonObject): void {
  const position = asNumber(update.index) ?? calls.size;
  const call = calls.get(position) ?? { id: '', name: '', arguments: '' };
  const piece = asObject(update.function);
  call.id = asText(update.id) || call.id;
  call.name += asText(piece.name);
  call.arguments += asText(piece.arguments);
  calls.set(position, call);
}

function compatibleUsage(usage: JsonObject, provider: string): TokenUsage {
  const costUsd = provider === 'openrouter' ? openRouterCost(usage) : undefined;
  const cachedInputTokens = asNumber(asObject(usage.prompt_tokens_details).cached_tokens);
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
