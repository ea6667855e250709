import { createServer, type IncomingHttpHeaders } from 'node:http';
import { json } from 'node:stream/consumers';
import { type WebSocket, WebSocketServer } from 'ws';
import { asObject, asText, type JsonObject } from '../../common/json.ts';
import { closeAtOnce, listenOnLoopback } from '../loopback.ts';
import { answerSound, type SoundLine } from './live-sound.ts';
import type { Mind } from './live-voice.ts';
import { voiceModels } from './voice-models.ts';

interface LiveCall {
  id: string;
  headers: IncomingHttpHeaders;
  /** What the call was asked for with. */
  body: JsonObject;
  /** What came over its control lines. */
  messages: JsonObject[];
  lines: Set<WebSocket>;
  sound?: SoundLine;
}

/**
 * The service behind live voices whose sound goes past the runtime, with its doors for ChatGPT plans and for API keys. It
 * makes calls and has their control lines. Without a mind it carries no sound: the test says what is spoken.
 */
export class LiveService {
  readonly calls: LiveCall[] = [];
  /** The status and words with which it refuses new calls. */
  refuses?: { status: number; error: string };
  baseUrl = '';
  #lastId = 0;
  readonly #http = createServer(async ({ url = '', headers, method }, response) => {
    const body = asObject(method === 'POST' ? await json(response.req).catch(() => ({})) : {});
    const answer = (status: number, value: unknown, more = {}) =>
      response.writeHead(status, { 'content-type': 'application/json', ...more }).end(JSON.stringify(value));
    if (url === '/v1/models') return answer(200, voiceModels);
    const forPlan = url.startsWith('/backend-api/codex/realtime/calls?');
    if (!forPlan && url !== '/v1/live/sessions') return answer(404, { detail: 'Not Found' });
    if (this.refuses) return answer(this.refuses.status, { error: { message: this.refuses.error } });

    const offer = asText(forPlan ? body.sdp : asObject(body.transport).sdp);
    const id = `${forPlan ? 'rtc' : 'live'}_${++this.#lastId}`;
    const sound = this.mind && (await answerSound(offer, this.mind, (event) => this.tell(event)));
    const sdp = sound?.sdp ?? `v=0\r\ns=answer to ${offer}\r\n`;
    this.calls.push({ id, headers, body, messages: [], lines: new Set(), ...(sound && { sound }) });
    if (forPlan) response.writeHead(201, { location: `/v1/realtime/calls/${id}` }).end(sdp);
    else answer(200, { session: { id }, transport: { type: 'webrtc', sdp } });
  });

  private constructor(private readonly mind?: Partial<Mind>) {
    new WebSocketServer({ server: this.#http }).on('connection', (socket, { url = '' }) => {
      const id = /^\/v1\/live\/(?:sessions\/(live_\d+)\/attach|(rtc_\d+))$/.exec(url)?.slice(1).find(Boolean);
      const call = this.calls.find((one) => one.id === id);
      if (!call) return socket.close(1008, 'no such call');
      call.lines.add(socket);
      socket.on('close', () => call.lines.delete(socket));
      socket.on('message', (data) => call.messages.push(asObject(JSON.parse(data.toString()))));
    });
  }

  static async start(mind?: Partial<Mind>): Promise<LiveService> {
    const service = new LiveService(mind);
    service.baseUrl = await listenOnLoopback(service.#http);
    return service;
  }

  /** An event of the newest call. */
  tell(event: object): void {
    for (const line of this.calls.at(-1)?.lines ?? []) line.send(JSON.stringify(event));
  }

  close(): void {
    for (const { lines, sound } of this.calls) {
      for (const line of lines) line.terminate();
      sound?.close();
    }
    closeAtOnce(this.#http);
  }
}
