import type { IncomingMessage, ServerResponse } from 'node:http';
import { asObject, asObjects, asText, isPlainObject, tryParseJson } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { readRequestBody } from '../../net/incoming/read-json-body.ts';
import { streamFetch } from '../../net/outgoing/stream-fetch.ts';

export interface HubLease {
  url: string;
  token: string;
}

const maxBody = 4 * mebibyte;
const keepAliveMs = 20 * secondMs;
const passedOn = ['content-type', 'accept', 'mcp-session-id', 'mcp-protocol-version', 'last-event-id'];
const passedBack = ['content-type', 'mcp-session-id', 'www-authenticate'];

/** Hands one request of an agent to the runtime's MCP server, and its answer back. */
export async function relayToHub(request: IncomingMessage, response: ServerResponse, lease: HubLease) {
  const body = (await readRequestBody(request, maxBody)).toString();
  const gone = new AbortController();
  response.once('close', () => gone.abort());
  const headers = { ...picked(passedOn, (name) => request.headers[name]), authorization: `Bearer ${lease.token}` };
  // Gemini CLI gives up on an answer that has not begun after a minute. JSON may begin with blanks.
  const keepAlive = setInterval(() => {
    if (!response.headersSent) response.writeHead(200, { 'Content-Type': 'application/json' });
    response.write(' ');
  }, keepAliveMs).unref();
  try {
    const answer = await streamFetch(lease.url, { method: 'POST', headers, body, signal: gone.signal });
    const text = withReadableResult(await answer.text());
    if (answer.status >= 300 && answer.status < 400) throw new Error('Redirects are not followed.');
    const back = picked(passedBack, (name) => answer.headers.get(name));
    if (!response.headersSent)
      response.writeHead(answer.status, { ...back, 'Content-Length': Buffer.byteLength(text) });
    response.end(text);
  } finally {
    clearInterval(keepAlive);
  }
}

/** Gemini CLI takes a result whose text is JSON for structured content, and fails the call unless that is an object. */
function withReadableResult(answer: string): string {
  const message = tryParseJson(answer);
  const [first] = asObjects(asObject(asObject(message).result).content);
  const value = tryParseJson(asText(first?.text));
  if (!first || value === undefined || isPlainObject(value)) return answer;
  first.text = `Result:\n${first.text}`;
  return JSON.stringify(message);
}

function picked(names: string[], read: (name: string) => unknown): Record<string, string> {
  return Object.fromEntries(names.map((name) => [name, asText(read(name))]).filter(([, value]) => value));
}
