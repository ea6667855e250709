import { asNumber, asObject, asObjects, asText, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { ModelCallError, type TokenUsage } from '../../../../common/models/model-call-error.ts';
import { errorInAnswer } from '../../../models/http/error-from-response.ts';
import { sseEvents } from '../../../models/http/sse-events.ts';
import { cutOffAnswer, incompleteAnswer } from '../answer-errors.ts';
import type { Emit } from '../api-conversation.ts';

/** Reads one streamed answer of the Responses API. */
export async function readResponse(
  response: Response,
  emit: Emit,
): Promise<{ items: JsonObject[]; text: string; usage: TokenUsage }> {
  const items: JsonObject[] = [];
  let text = '';
  for await (const { data } of sseEvents(response)) {
    const event = streamEvent(asObject(data));
    const id = asText(event.item_id) || undefined;
    switch (event.type) {
      case 'response.output_text.delta':
      // What the model says when it declines is all that it says.
      case 'response.refusal.delta':
        text += asText(event.delta);
        emit({ type: 'text', delta: asText(event.delta) });
        break;
      case 'response.reasoning_summary_text.delta':
        emit({ type: 'reasoning', delta: asText(event.delta), id });
        break;
      case 'response.reasoning_summary_part.added':
        if (Number(event.summary_index) > 0) emit({ type: 'reasoning', delta: '\n\n', id });
        break;
      case 'response.output_item.done':
        if (!isPlainObject(event.item)) break;
        items.push(event.item);
        if (event.item.type === 'reasoning') emit({ type: 'reasoning_end', id: asText(event.item.id) || undefined });
        break;
      case 'response.completed': {
        if (!isPlainObject(event.response)) break;
        const { output, usage } = event.response;
        const whole = Array.isArray(output) ? asObjects(output) : items;
        if (event.isUnstreamed) text = sayWhole(whole, emit);
        return { items: whole, text, usage: usageOf(asObject(usage)) };
      }
      case 'response.failed':
      case 'response.incomplete':
      case 'error':
        if (event.isUnstreamed) sayWhole(asObjects(asObject(event.response).output), emit);
        throw streamFailure(event);
    }
  }
  throw text ? cutOffAnswer('lost', undefined) : incompleteAnswer();
}

/** An answer that did not stream is the response itself. */
function streamEvent(data: JsonObject): JsonObject {
  if (data.object !== 'response') return data;
  return { type: `response.${data.status}`, response: data, isUnstreamed: true };
}

function sayWhole(items: JsonObject[], emit: Emit): string {
  const textsIn = (type: string, parts: (item: JsonObject) => unknown) =>
    items
      .filter((item) => item.type === type)
      .flatMap((item) => asObjects(parts(item)).map((part) => asText(part.text)));
  const thought = textsIn('reasoning', ({ summary }) => summary).join('\n\n');
  const text = textsIn('message', ({ content }) => content).join('');
  if (thought) emit({ type: 'reasoning', delta: thought });
  if (text) emit({ type: 'text', delta: text });
  return text;
}

function streamFailure(event: JsonObject): ModelCallError {
  const response = asObject(event.response);
  const usage = isPlainObject(response.usage) ? usageOf(response.usage) : undefined;
  const error = [response.error, event.error].find(isPlainObject) ?? event;
  if (event.type !== 'response.incomplete' || error.code) return new ModelCallError(errorInAnswer({ error }), usage);
  const { reason } = asObject(response.incomplete_details);
  return cutOffAnswer(reason === 'content_filter' ? 'filter' : 'length', usage);
}

function usageOf(usage: JsonObject): TokenUsage {
  const cachedInputTokens = asNumber(asObject(usage.input_tokens_details).cached_tokens);
  return {
    inputTokens: asNumber(usage.input_tokens) ?? 0,
    outputTokens: asNumber(usage.output_tokens) ?? 0,
    ...(cachedInputTokens && { cachedInputTokens }),
  };
}
