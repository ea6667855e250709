import { asObjects, asText, type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { Entry } from '../model-request.ts';
import { type AnswerContext, type AnswerWriter, contentText, type Part, type Wire } from './wire.ts';

const errorTypes: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  402: 'billing_error',
  403: 'permission_error',
  404: 'not_found_error',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};
const stopReasons = { length: 'max_tokens', refusal: 'refusal', pause: 'pause_turn' };
const streamErrorStatus = { rate_limit: 429, overloaded: 529, server: 500 };
export const thoughtSignature = 'c2lnbmVk';

/** Anthropic's Messages API. */
export const messagesWire: Wire = {
  read: (body) => ({
    system: contentText(body.system),
    tools: asObjects(body.tools).map((tool) => asText(tool.name)),
    entries: asObjects(body.messages).flatMap(entriesOf),
  }),
  writer,
  errorBody,
  overflowBody: ({ held, needed }) => errorBody(400, `prompt is too long: ${needed} tokens > ${held} maximum`),
};

function errorBody(status: number, message: string): JsonObject {
  return { type: 'error', error: { type: errorTypes[status] ?? 'api_error', message } };
}

function entriesOf({ role, content }: JsonObject): Entry[] {
  const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : content;
  return asObjects(blocks).flatMap((block): Entry | [] => {
    if (block.type === 'thinking') return [];
    if (block.type === 'tool_use') {
      return { role: 'call', id: asText(block.id), name: asText(block.name), args: block.input };
    }
    if (block.type === 'tool_result') {
      const text = contentText(block.content);
      return { role: 'result', id: asText(block.tool_use_id), text, isError: block.is_error === true };
    }
    return { role: role === 'assistant' ? 'assistant' : 'user', text: contentText([block]) };
  });
}

function blockOf(part: Part, text: string): JsonObject {
  if (part.kind === 'call') return { type: 'tool_use', id: part.id, name: part.name, input: tryParseJson(text) ?? {} };
  return part.kind === 'text'
    ? { type: 'text', text }
    : { type: 'thinking', thinking: text, signature: text && thoughtSignature };
}

function deltaOf({ kind }: Part, piece: string): JsonObject {
  if (kind === 'call') return { type: 'input_json_delta', partial_json: piece };
  return kind === 'text' ? { type: 'text_delta', text: piece } : { type: 'thinking_delta', thinking: piece };
}

function writer({ id, body, usage, send }: AnswerContext): AnswerWriter {
  const { input, cached = 0, output } = usage;
  const inputUsage = { input_tokens: input - cached, cache_read_input_tokens: cached, cache_creation_input_tokens: 0 };
  const message = { id: `msg_${id}`, type: 'message', role: 'assistant', model: body.model, stop_sequence: null };
  const content: JsonObject[] = [];
  let part: Part = { kind: 'text' };
  const sendDelta = (delta: JsonObject) => send({ type: 'content_block_delta', index: content.length, delta });

  send({
    type: 'message_start',
    message: { ...message, content: [], stop_reason: null, usage: { ...inputUsage, output_tokens: 1 } },
  });
  send({ type: 'ping' });
  return {
    open(next) {
      part = next;
      send({ type: 'content_block_start', index: content.length, content_block: blockOf(part, '') });
    },
    delta: (piece) => sendDelta(deltaOf(part, piece)),
    close(whole) {
      if (part.kind === 'reasoning') sendDelta({ type: 'signature_delta', signature: thoughtSignature });
      send({ type: 'content_block_stop', index: content.length });
      content.push(blockOf(part, whole));
    },
    fail: (error) => send(errorBody(streamErrorStatus[error], 'The stream failed.')),
    end(stop) {
      const natural = content.some(({ type }) => type === 'tool_use') ? 'tool_use' : 'end_turn';
      const delta = { stop_reason: stop ? stopReasons[stop] : natural, stop_sequence: null };
      send({ type: 'message_delta', delta, usage: { output_tokens: output } });
      send({ type: 'message_stop' });
      return { ...message, ...delta, content, usage: { ...inputUsage, output_tokens: output } };
    },
  };
}
