import { McpTransportError } from '../mcp-errors.ts';
import { routeMessages } from '../mcp-response.ts';
import type { IncomingHandler, McpResponse } from '../mcp-wire.ts';
import { parseAppJson } from '../parse-app-json.ts';
import { answerText } from './answer-text.ts';
import type { SseParser } from './sse-parser.ts';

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
