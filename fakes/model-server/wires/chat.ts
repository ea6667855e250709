import { asObject, asObjects, asText, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { betweenResultsAndUser } from '../../../runtime/engines/api/compatible/chat-content.ts';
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

const finishReasons = { length: 'length', refusal: 'content_filter', pause: 'stop' };
const streamErrorStatus = { rate_limit: 429, overloaded: 503, server: 500 };

/** Chat completions, as most servers speak them. */
export const chatWire: Wire = {
  read: ({ messages, tools }) => ({
    system: contentText(asObjects(messages).find(({ role }) => role === 'system')?.content),
    tools: asObjects(tools).map((tool) => asText(asObject(tool.function).name)),
    entries: asObjects(messages)
      // It only keeps the roles in turn.
      .filter(({ content }) => content !== betweenResultsAndUser)
      .flatMap(entriesOf),
  }),
  writer,
  errorBody: openAiErrorBody,
  overflowBody: openAiOverflowBody,
};

function entriesOf(message: JsonObject): Entry[] {
  const text = contentText(message.content);
  if (message.role === 'system') return [];
  if (message.role === 'tool') return [markedResult(message.tool_call_id, text)];
  if (message.role !== 'assistant') return [{ role: 'user', text }];
  const calls = asObjects(message.tool_calls).map((call): Entry => {
    const { name, arguments: args } = asObject(call.function);
    return { role: 'call', id: asText(call.id), name: asText(name), args: tryParseJson(asText(args)) };
  });
  return text || calls.length === 0 ? [{ role: 'assistant', text }, ...calls] : calls;
}

function writer({ id, body, usage, wholeCalls, countsUnasked, send }: AnswerContext): AnswerWriter {
  const head = { id: `chatcmpl-${id}`, object: 'chat.completion.chunk', created: 1, model: body.model };
  const said = { text: '', reasoning: '' };
  const calls: JsonObject[] = [];
  let part: Part = { kind: 'text' };
  const sendDelta = (delta: JsonObject, finish: string | null = null) =>
    send({ ...head, choices: [{ index: 0, delta, finish_reason: finish }] });
  const sendCall = (call: JsonObject) => sendDelta({ tool_calls: [{ index: calls.length, ...call }] });

  sendDelta({ role: 'assistant', content: '' });
  return {
    open(next) {
      part = next;
      if (part.kind === 'call' && !wholeCalls) sendCall(callOf(part, ''));
    },
    delta(piece) {
      if (part.kind !== 'call') sendDelta(part.kind === 'text' ? { content: piece } : { reasoning_content: piece });
      else if (!wholeCalls) sendCall({ function: { arguments: piece } });
    },
    close(whole) {
      if (part.kind === 'call' && wholeCalls) sendCall(callOf(part, whole));
      if (part.kind === 'call') calls.push(callOf(part, whole));
      else said[part.kind] += whole;
    },
    fail: (error) => send(openAiErrorBody(streamErrorStatus[error], 'The stream failed.')),
    end(stop) {
      const natural = calls.length > 0 ? 'tool_calls' : 'stop';
      const finish = stop ? finishReasons[stop] : natural;
      const tokens = {
        prompt_tokens: usage.input,
        completion_tokens: usage.output,
        total_tokens: usage.input + usage.output,
        prompt_tokens_details: { cached_tokens: usage.cached ?? 0 },
        cost: usage.costUsd,
      };
      sendDelta({}, finish);
      if (countsUnasked || asObject(body.stream_options).include_usage) send({ ...head, choices: [], usage: tokens });
      send('[DONE]');
      const message = {
        role: 'assistant',
        content: said.text || null,
        reasoning_content: said.reasoning || undefined,
        tool_calls: calls.length > 0 ? calls : undefined,
      };
      const choices = [{ index: 0, message, finish_reason: finish }];
      return { ...head, object: 'chat.completion', choices, usage: tokens };
    },
  };
}

function callOf({ id, name }: { id: string; name: string }, args: string): JsonObject {
  return { id, type: 'function', function: { name, arguments: args } };
}
