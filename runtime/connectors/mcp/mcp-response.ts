import { attempt } from '../../../common/attempt.ts';
import { asObject, isPlainObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { McpProtocolError } from './mcp-errors.ts';
import type { IncomingHandler, McpResponse } from './mcp-wire.ts';

export const internalErrorCode = -32603;
const maxMessageChars = 200;

/**
 * Gives each response of a message or a batch to `answer`, and everything else to the client, whose failures are
 * no concern of the wire.
 */
export function routeMessages(received: unknown, answer: (response: McpResponse) => void, rest: IncomingHandler): void {
  for (const message of Array.isArray(received) ? received : [received]) {
    const response = responseFrom(message);
    if (response) answer(response);
    else attempt(() => rest(message));
  }
}

function responseFrom(message: unknown): McpResponse | undefined {
  if (!isPlainObject(message) || 'method' in message || !('result' in message || 'error' in message)) return undefined;
  const { id, result, error } = message;
  if (typeof id !== 'string' && typeof id !== 'number') return undefined;
  return { id, result, error: error === undefined || error === null ? undefined : protocolError(error) };
}

function protocolError(error: unknown): McpProtocolError {
  const { code, message, data } = asObject(error);
  const number = Number.isFinite(code) ? Math.trunc(Number(code)) : internalErrorCode;
  const text = typeof message === 'string' ? message.trim().replace(/[\u0000-\u001f\u007f]/g, ' ') : '';
  return new McpProtocolError(number, appText(text, maxMessageChars) || 'The app reported an error.', data);
}

/** An app's words, with the mark of a cut beyond the limit. */
export function appText(text: string, max: number): string {
  return text.length > max ? `${firstChars(text, max)}…` : text;
}
