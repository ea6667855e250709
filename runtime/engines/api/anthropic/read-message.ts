import { dropUndefined } from '../../../../common/columns.ts';
import { asNumber, asObject, asText, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import { ModelCallError, type TokenUsage } from '../../../../common/models/model-call-error.ts';
import { errorInAnswer } from '../../../models/http/error-from-response.ts';
import { sseEvents } from '../../../models/http/sse-events.ts';
import type { Emit } from '../api-conversation.ts';

interface StreamedMessage {
  /** A tool call whose arguments did not parse has no `input`. */
  blocks: JsonObject[];
  text: string;
  stopReason?: string;
  usage: TokenUsage;
}

/** The model ran out of room, for one answer or for the whole conversation. */
export const cutOffReasons = ['max_tokens', 'model_context_window_exceeded'];

/** The field that each kind of delta carries, and appends to its block. */
const deltaFields = new Map([
  ['text_delta', 'text'],
  ['thinking_delta', 'thinking'],
  ['signature_delta', 'signature'],
  ['input_json_delta', 'partial_json'],
]);

/** Reads one streamed answer of the Messages API. `step` keeps the ids of a turn's thoughts apart. */
export async function readMessage(response: Response, step: number, emit: Emit): Promise<StreamedMessage> {
  const blocks = new Map<number, JsonObject>();
  const message: StreamedMessage = { blocks: [], text: '', usage: { inputTokens: 0, outputTokens: 0 } };
  for await (const { data } of sseEvents(response)) {
    const event = asObject(data);
    const delta = asObject(event.delta);
    const index = asNumber(event.index) ?? 0;
    const block = blocks.get(index);
    switch (event.type) {
      case 'message_start':
        message.usage = inputUsage(asObject(asObject(event.message).usage));
        break;
      case 'content_block_start':
        blocks.set(index, asObject(event.content_block));
        break;
      case 'content_block_delta': {
        const field = deltaFields.get(asText(delta.type));
        if (!block || !field) break;
        const piece = asText(delta[field]);
        block[field] = asText(block[field]) + piece;
        if (field === 'thinking') emit({ type: 'reasoning', delta: piece, id: `r${step}:${index}` });
        if (field !== 'text') break;
        message.text += piece;
        emit({ type: 'text', delta: piece });
        break;
      }
      case 'content_block_stop':
        if (block?.type === 'thinking') emit({ type: 'reasoning_end', id: `r${step}:${index}` });
        break;
      case 'message_delta':
        message.stopReason = asText(delta.stop_reason) || message.stopReason;
        message.usage.outputTokens = asNumber(asObject(event.usage).output_tokens) ?? message.usage.outputTokens;
        break;
      case 'error':
        throw new ModelCallError(errorInAnswer(event));
    }
  }
  const inOrder = [...blocks].sort(([a], [b]) => a - b).map(([, block]) => block);
  const cutBlock = cutOffReasons.includes(message.stopReason ?? '') ? inOrder.at(-1) : undefined;
  return { ...message, blocks: inOrder.map((block) => withInput(block, block === cutBlock)) };
}

/** A call begins with empty arguments. One that was cut before its own arrived must not run with those. */
function withInput({ partial_json: args, ...block }: JsonObject, wasCut: boolean): JsonObject {
  return args || (wasCut && block.type === 'tool_use') ? { ...block, input: tryParseJson(asText(args)) } : block;
}

function inputUsage(usage: JsonObject): TokenUsage {
  const cacheReadTokens = asNumber(usage.cache_read_input_tokens);
  const cacheWriteTokens = asNumber(usage.cache_creation_input_tokens);
  const inputTokens = (asNumber(usage.input_tokens) ?? 0) + (cacheReadTokens ?? 0) + (cacheWriteTokens ?? 0);
  return dropUndefined({ inputTokens, outputTokens: 0, cacheReadTokens, cacheWriteTokens });
}
