import { isPlainObject } from '../../../../common/json.ts';
import { baseType } from '../../../../common/media/mime-type.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { bodyChunks } from '../../../models/http/read-body.ts';
import { neverConnected } from '../../../net/outgoing/may-have-been-sent.ts';
import { McpTransportError } from '../mcp-errors.ts';
import { routeMessages } from '../mcp-response.ts';
import type { IncomingHandler, McpResponse } from '../mcp-wire.ts';
import { parseAppJson } from '../parse-app-json.ts';
import type { SseParser } from './sse-parser.ts';

const maxAnswerBytes = 16 * mebibyte;
const maxCauses = 4;

/** What is awaited, and where everything else goes. */
export interface Awaited {
  id: number;
  /** A failure may have had an effect. */
  sent: boolean;
  incoming: IncomingHandler;
}

export async function readJsonAnswer(answer: Response, awaited: Awaited): Promise<McpResponse> {
  const pieces: string[] = [];
  for await (const piece of answerText(answer, awaited.sent)) pieces.push(piece);
  const received = parseAppJson(pieces.join(''));
  if (received === undefined) throw unreadable(awaited);
  const response = responseAmong(received, awaited);
  if (!response) throw noAnswer(awaited);
  return response;
}

/** Reads no further than the response. Nothing when the stream ends without it. */
export async function readEventAnswer(
  answer: Response,
  parser: SseParser,
  awaited: Awaited,
): Promise<McpResponse | undefined> {
  const take = (events: ReturnType<SseParser['push']>): McpResponse | undefined => {
    for (const { event, data } of events) {
      const received = event === 'message' ? parseAppJson(data) : undefined;
      const response = received === undefined ? undefined : responseAmong(received, awaited);
      if (response) return response;
    }
    return undefined;
  };
  for await (const piece of answerText(answer, awaited.sent)) {
    const response = take(parser.push(piece));
    if (response) return response;
  }
  return take(parser.end());
}

export function noAnswer({ sent }: Awaited): McpTransportError {
  return new McpTransportError('The app sent no answer.', { sent });
}

export function unreadable({ sent }: Awaited): McpTransportError {
  return new McpTransportError('The app sent an answer that could not be read.', { sent });
}

export function closedEarly({ sent }: Awaited): McpTransportError {
  return new McpTransportError('The app closed the connection without an answer.', { sent });
}

function responseAmong(received: unknown, { id, incoming }: Awaited): McpResponse | undefined {
  let found: McpResponse | undefined;
  const take = (response: McpResponse) => {
    if (response.id === id) found ??= response;
  };
  routeMessages(received, take, incoming);
  return found;
}

export function mediaType(answer: Response): string {
  return baseType(answer.headers.get('content-type') ?? '');
}

/** The body, piece by piece. `sent`: the request may have had an effect. */
async function* answerText(answer: Response, sent: boolean): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let size = 0;
  try {
    for await (const chunk of bodyChunks(answer, Number.POSITIVE_INFINITY)) {
      if ((size += chunk.byteLength) > maxAnswerBytes) break;
      yield decoder.decode(chunk, { stream: true });
    }
  } catch (cause) {
    throw new BrokenConnection(sent, { cause });
  }
  if (size > maxAnswerBytes) throw new McpTransportError("The app's answer is too large.", { sent });
  yield decoder.decode();
}

/** A connection that had come about is gone. */
export class BrokenConnection extends McpTransportError {
  constructor(sent: boolean, options?: ErrorOptions) {
    super('The connection to the app broke.', { ...options, sent });
  }
}

/** `sent`: a request that got through may have had an effect. */
export function networkFailure(error: unknown, sent: boolean): McpTransportError {
  const { code, syscall } = coded(error);
  const neverAnswered = code === 'ETIMEDOUT' && syscall !== 'read' && syscall !== 'write';
  if (neverConnected.includes(code) || neverAnswered) {
    return new McpTransportError('The app could not be reached.', { refused: code === 'ECONNREFUSED', cause: error });
  }
  return new BrokenConnection(sent, { cause: error });
}

/** The failure itself or the nearest cause that has a code. */
function coded(error: unknown): { code: string; syscall?: unknown } {
  let current = error;
  for (let depth = 0; depth <= maxCauses && isPlainObject(current); depth++, current = current.cause) {
    if (typeof current.code === 'string') return { code: current.code, syscall: current.syscall };
  }
  return { code: '' };
}
