import { asObject, asObjects, asText, type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { Entry } from '../model-request.ts';
import { type AnswerContext, type AnswerWriter, contentText, type Part, type Wire } from './wire.ts';

const finishReasons = { length: 'MAX_TOKENS', refusal: 'SAFETY', pause: 'STOP' };
const streamErrorStatus = { rate_limit: 429, overloaded: 503, server: 500 };
const statusNames: Record<number, string> = {
  400: 'INVALID_ARGUMENT',
  401: 'UNAUTHENTICATED',
  429: 'RESOURCE_EXHAUSTED',
  503: 'UNAVAILABLE',
};

/** Google's `generateContent`. */
export const geminiWire: Wire = {
  read: ({ systemInstruction, tools, contents }) => ({
    system: contentText(asObject(systemInstruction).parts),
    tools: asObjects(tools).flatMap((tool) => asObjects(tool.functionDeclarations).map(({ name }) => asText(name))),
    entries: asObjects(contents).flatMap(({ role, parts }) => asObjects(parts).flatMap((part) => entryOf(role, part))),
  }),
  writer,
  errorBody,
  overflowBody: ({ held, needed }) =>
    errorBody(400, `The input token count (${needed}) exceeds the maximum number of tokens allowed (${held}).`),
};

function errorBody(code: number, message: string): JsonObject {
  return { error: { code, message, status: statusNames[code] ?? 'INTERNAL' } };
}

function entryOf(role: unknown, { text, thought, functionCall, functionResponse }: JsonObject): Entry | [] {
  if (functionCall) {
    const { id, name, args } = asObject(functionCall);
    return { role: 'call', id: asText(id), name: asText(name), args };
  }
  if (functionResponse) {
    const { id, response } = asObject(functionResponse);
    const { output, error } = asObject(response);
    return { role: 'result', id: asText(id), text: asText(error ?? output), isError: error !== undefined };
  }
  if (thought) return [];
  return { role: role === 'model' ? 'assistant' : 'user', text: typeof text === 'string' ? text : '[inlineData]' };
}

function writer({ id, usage, send }: AnswerContext): AnswerWriter {
  const said: JsonObject[] = [];
  let part: Part = { kind: 'text' };
  const chunk = (parts: JsonObject[], finishReason?: string) => ({
    responseId: id,
    candidates: [{ index: 0, content: { role: 'model', parts }, finishReason }],
  });
  const partOf = (text: string): JsonObject =>
    part.kind === 'call'
      ? { functionCall: { id: part.id, name: part.name, args: tryParseJson(text) } }
      : { text, thought: part.kind === 'reasoning' || undefined };

  return {
    open(next) {
      part = next;
    },
    delta(piece) {
      if (part.kind !== 'call') send(chunk([partOf(piece)]));
    },
    close(whole) {
      said.push(partOf(whole));
      if (part.kind === 'call') send(chunk([partOf(whole)]));
    },
    fail: (error) => send(errorBody(streamErrorStatus[error], 'The stream failed.')),
    end(stop) {
      const finish = stop ? finishReasons[stop] : 'STOP';
      const usageMetadata = {
        promptTokenCount: usage.input,
        candidatesTokenCount: usage.output,
        cachedContentTokenCount: usage.cached,
        totalTokenCount: usage.input + usage.output,
      };
      send({ ...chunk([{ text: '' }], finish), usageMetadata });
      return { ...chunk(said, finish), usageMetadata };
    },
  };
}
