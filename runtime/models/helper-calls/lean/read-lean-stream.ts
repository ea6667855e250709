import type { JsonObject } from '../../../../common/json.ts';
import { asNumber, asObject, asObjects, asText, tryParseJson } from '../../../../common/json.ts';
import type { TokenUsage } from '../../../../common/models/model-call-error.ts';

export interface LeanReply {
  text: string;
  usage: TokenUsage;
}

const failures = ['response.failed', 'response.incomplete', 'error'];

export function readLeanStream(body: string): LeanReply {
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
