import { asObjects, asText, type JsonObject } from '../../../common/json.ts';
import type { Conversation, Entry } from '../model-request.ts';
import type { Overflow, StopReason, StreamError, Usage } from '../steps.ts';

export type Part =
  { kind: 'text' | 'reasoning' } | { kind: 'call'; id: string; name: string; custom?: boolean; namespace?: string };

/** Writes one answer as a wire's events. Parts come one after another: open, deltas, close. */
export interface AnswerWriter {
  open(part: Part): void;
  delta(piece: string): void;
  close(whole: string): void;
  fail(error: StreamError): void;
  /** Gives the whole answer, for a request that asked for no stream. */
  end(stop: StopReason | undefined): JsonObject;
}

export interface AnswerContext {
  id: string;
  body: JsonObject;
  usage: Usage;
  /** Tool calls come in one piece. */
  wholeCalls?: boolean;
  countsUnasked?: boolean;
  send(data: JsonObject | '[DONE]'): void;
}

export interface Wire {
  read(body: JsonObject): Conversation;
  /** Sends the events that open an answer. */
  writer(context: AnswerContext): AnswerWriter;
  errorBody(status: number, message: string, code?: string): unknown;
  overflowBody(overflow: Overflow): JsonObject;
}

/** A content that is a string or a list of parts; whatever is no text stands as its type in brackets. */
export function contentText(content: unknown): string {
  if (typeof content === 'string') return content;
  return asObjects(content)
    .map((part) => (typeof part.text === 'string' ? part.text : `[${part.type}]`))
    .join('\n\n');
}

/** For the wires that have no flag for a failed call. */
export function markedResult(id: unknown, output: unknown): Entry {
  const text = contentText(output);
  return { role: 'result', id: asText(id), text: text.replace(/^ERROR: /, ''), isError: text.startsWith('ERROR: ') };
}

export function openAiErrorBody(status: number, message: string, code?: string): JsonObject {
  const type = status >= 500 ? 'server_error' : 'invalid_request_error';
  const codes: Record<number, string> = { 401: 'invalid_api_key', 429: 'rate_limit_exceeded' };
  return { error: { message, type, param: null, code: code ?? codes[status] ?? null } };
}

export function openAiOverflowBody(): JsonObject {
  return openAiErrorBody(400, 'Your input exceeds the context window of this model.', 'context_length_exceeded');
}
