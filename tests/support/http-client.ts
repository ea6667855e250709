import { once } from 'node:events';
import { type IncomingMessage, type OutgoingHttpHeaders, request } from 'node:http';
import { text } from 'node:stream/consumers';
import { tryParseJson } from '../../common/json.ts';
import type { RpcEvent } from '../../common/rpc.ts';

export interface Asking {
  method?: string;
  token?: string;
  headers?: OutgoingHttpHeaders;
  body?: string;
}

/** Unlike `fetch`, it sends the path and the `Host` header exactly as given. */
async function open(
  port: number,
  path: string,
  { body, method = body === undefined ? 'GET' : 'POST', token, headers }: Asking,
) {
  const all = { ...(token && { authorization: `Bearer ${token}` }), ...headers };
  const asked = request({ host: '127.0.0.1', port, path, method, headers: all, agent: false }).end(body);
  const [response] = await once(asked, 'response');
  asked.on('error', () => {});
  return response as IncomingMessage;
}

export async function ask(port: number, path: string, asking: Asking = {}) {
  const response = await open(port, path, asking);
  const body = await text(response);
  const json = tryParseJson(body) as { id?: number; result?: unknown; error?: { code: unknown; message: string } };
  return { status: response.statusCode, headers: response.headers, body, json };
}

/** A stream of `/events`; `events` grows as they arrive. */
export async function openEventStream(port: number, token: string, topics: string) {
  const response = await open(port, `/events?topics=${topics}`, { token });
  const events: RpcEvent[] = [];
  let rest = '';
  response.setEncoding('utf8').on('error', () => {});
  response.on('data', (chunk) => {
    const blocks = (rest + chunk).split('\n\n');
    rest = blocks.pop()!;
    for (const [, event, data] of blocks.map((block) => /^event: (.*)\ndata: (.*)$/.exec(block) ?? [])) {
      if (event) events.push({ event, data: JSON.parse(data!) });
    }
  });
  return { response, events, closed: new Promise((resolve) => response.once('close', resolve)) };
}
