import { asObjects, asText, type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { Entry } from '../model-request.ts';
import {
  type AnswerContext,
  type AnswerWriter,
  contentText,
  markedResult,
  openAiErrorBody,
  openAiOverflowBody,
  type Part,
  type Wire,
} from './wire.ts';

/** OpenAI's Responses API. */
export const responsesWire: Wire = {
  read: ({ instructions, tools, input }) => ({
    system: asText(instructions),
    tools: asObjects(tools).map((tool) => asText(tool.name ?? tool.type)),
    entries: typeof input === 'string' ? [{ role: 'user', text: input }] : asObjects(input).flatMap(entryOf),
  }),
  writer,
  errorBody: openAiErrorBody,
  overflowBody: openAiOverflowBody,
};

function entryOf(item: JsonObject): Entry | [] {
  if (item.type === 'reasoning') return [];
  if (item.type === 'custom_tool_call')
    return { role: 'call', id: asText(item.call_id), name: asText(item.name), args: item.input };
  if (item.type === 'function_call_output' || item.type === 'custom_tool_call_output')
    return markedResult(item.call_id, item.output);
  if (item.type === 'function_call') {
    const args = tryParseJson(asText(item.arguments));
    return { role: 'call', id: asText(item.call_id), name: asText(item.name), args };
  }
  return { role: item.role === 'assistant' ? 'assistant' : 'user', text: contentText(item.content) };
}

/** The prefix of a part's events, and the field that numbers the texts inside its item. */
const events = {
  text: { delta: 'output_text', part: 'content_part', at: { content_index: 0 } },
  reasoning: { delta: 'reasoning_summary_text', part: 'reasoning_summary_part', at: { summary_index: 0 } },
  call: { delta: 'function_call_arguments', part: undefined, at: {} },
};

function textPart({ kind }: Part, text: string): JsonObject {
  return kind === 'text' ? { type: 'output_text', text, annotations: [] } : { type: 'summary_text', text };
}

/** Without `whole`, the item as it begins. */
function itemOf(part: Part, id: string, whole?: string): JsonObject {
  const status = whole === undefined ? 'in_progress' : 'completed';
  if (part.kind === 'call' && part.custom) {
    const { namespace } = part;
    return { id, type: 'custom_tool_call', status, call_id: part.id, name: part.name, namespace, input: whole ?? '' };
  }
  if (part.kind === 'call') {
    return {
      id,
      type: 'function_call',
      status,
      call_id: part.id,
      name: part.name,
      namespace: part.namespace,
      arguments: whole ?? '',
    };
  }
  const parts = whole === undefined ? [] : [textPart(part, whole)];
  if (part.kind === 'text') return { id, type: 'message', status, role: 'assistant', content: parts };
  return { id, type: 'reasoning', summary: parts, encrypted_content: 'c2VhbGVk' };
}

function writer({ id, body, usage, send }: AnswerContext): AnswerWriter {
  const output: JsonObject[] = [];
  const tokens = {
    input_tokens: usage.input,
    input_tokens_details: { cached_tokens: usage.cached ?? 0 },
    output_tokens: usage.output,
    output_tokens_details: { reasoning_tokens: 0 },
    total_tokens: usage.input + usage.output,
  };
  let part: Part = { kind: 'text' };
  let sequence = 0;
  const itemId = () => `item_${id}_${output.length}`;
  const emit = (type: string, fields: JsonObject) =>
    send({ type: `response.${type}`, sequence_number: sequence++, ...fields });
  const emitInItem = (type: string, fields: JsonObject) =>
    emit(type, { item_id: itemId(), output_index: output.length, ...events[part.kind].at, ...fields });
  const emitResponse = (type: string, fields: JsonObject) => {
    const head = { id: `resp_${id}`, object: 'response', created_at: 1, model: body.model, error: null };
    const response = { ...head, status: type, output, usage: tokens, ...fields };
    emit(type, { response });
    return response;
  };

  emitResponse('created', { status: 'in_progress', usage: null });
  return {
    open(next) {
      part = next;
      emit('output_item.added', { output_index: output.length, item: itemOf(part, itemId()) });
      if (part.kind !== 'call') emitInItem(`${events[part.kind].part}.added`, { part: textPart(part, '') });
    },
    delta: (delta) => emitInItem(`${events[part.kind].delta}.delta`, { delta }),
    close(whole) {
      emitInItem(`${events[part.kind].delta}.done`, part.kind === 'call' ? { arguments: whole } : { text: whole });
      if (part.kind !== 'call') emitInItem(`${events[part.kind].part}.done`, { part: textPart(part, whole) });
      const item = itemOf(part, itemId(), whole);
      emit('output_item.done', { output_index: output.length, item });
      output.push(item);
    },
    fail(error) {
      const code = error === 'rate_limit' ? 'rate_limit_exceeded' : 'server_error';
      emitResponse('failed', { error: { code, message: 'The stream failed.' }, usage: null });
    },
    end(stop) {
      if (!stop || stop === 'pause') return emitResponse('completed', {});
      const reason = stop === 'length' ? 'max_output_tokens' : 'content_filter';
      return emitResponse('incomplete', { incomplete_details: { reason } });
    },
  };
}
