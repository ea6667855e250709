import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { asObject, type JsonObject, tryParseJson } from '../../common/json.ts';
import { usualAnswer } from './usual-answers.ts';

export interface MediaRequest {
  method: string;
  /** With its query. */
  path: string;
  headers: IncomingHttpHeaders;
  body: Buffer;
  json: JsonObject;
}

/** "hang" never answers, and "reset" drops the connection once the request is in. */
export type MediaAnswer =
  | { status?: number; headers?: Record<string, string>; json?: unknown; bytes?: Buffer; wait?: Promise<unknown> }
  | 'hang'
  | 'reset';

/** OpenAI's images, speech and transcriptions, ElevenLabs, the fal.ai queue and Gemini's interactions, on one address. */
export class MediaProvider {
  readonly key = 'made-up-media-key';
  readonly requests: MediaRequest[] = [];
  /** What `/models` lists. */
  models = ['gpt-image-1', 'kokoro-tts'];
  baseUrl = '';

  readonly #scripted: { path: RegExp; answer: MediaAnswer }[] = [];
  readonly #server = createServer(
    (request, response) => void this.#serve(request, response).catch(() => response.destroy()),
  );

  static async start(): Promise<MediaProvider> {
    const provider = new MediaProvider();
    await once(provider.#server.listen(0, '127.0.0.1'), 'listening');
    provider.baseUrl = `http://127.0.0.1:${(provider.#server.address() as AddressInfo).port}`;
    return provider;
  }

  /** The requests that can cost money. */
  get posts(): MediaRequest[] {
    return this.requests.filter(({ method }) => method === 'POST');
  }

  /** The next requests to such a path get these answers, one each. All others succeed. */
  answer(path: RegExp, ...answers: MediaAnswer[]): void {
    this.#scripted.push(...answers.map((answer) => ({ path, answer })));
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }

  async #serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = 'GET', url: path = '/', headers } = incoming;
    const body = await buffer(incoming);
    const request = { method, path, headers, body, json: asObject(tryParseJson(body.toString())) };
    this.requests.push(request);
    const place = this.#scripted.findIndex((step) => step.path.test(path));
    const answer = (place >= 0 && this.#scripted.splice(place, 1)[0]?.answer) || usualAnswer(request, this);
    if (answer === 'hang') return;
    if (answer === 'reset') {
      response.destroy();
      return;
    }
    await answer.wait;
    const type = answer.bytes ? 'application/octet-stream' : 'application/json';
    response.writeHead(answer.status ?? 200, { 'content-type': type, ...answer.headers });
    response.end(answer.bytes ?? JSON.stringify(answer.json ?? {}));
  }
}
