import { createServer, type IncomingHttpHeaders } from 'node:http';
import { type WebSocket, WebSocketServer } from 'ws';
import { asObject, type JsonObject } from '../../common/json.ts';
import { closeAtOnce, listenOnLoopback } from '../loopback.ts';
import { geminiVoice } from './gemini-voice.ts';
import { gptVoice } from './gpt-voice.ts';
import { hearTones, speakTones } from './tone-speech.ts';
import { voiceModels } from './voice-models.ts';

/** What the voice says, or the function that it calls first. Without an answer it stays silent. */
export type Reply = string | { call: string; args: JsonObject } | undefined;

/** How a voice hears, thinks and speaks. All sound is 16-bit PCM. */
export interface Mind {
  hear(pcm: Uint8Array, sampleRate: number): string | Promise<string>;
  /** To what the person said, a line that it is told to answer, or the result of a function. */
  reply(words: string): Reply;
  speak(text: string, sampleRate: number): Uint8Array | Promise<Uint8Array>;
}

/** It speaks and understands tones, unless it can do more. */
export function wholeMind(mind: Partial<Mind>): Mind {
  return { hear: hearTones, speak: speakTones, reply: (words) => `I heard: ${words}`, ...mind };
}

/** One connection to the voice. */
interface Caller {
  path: string;
  headers: IncomingHttpHeaders;
  /** What it sent, but for sound. */
  messages: JsonObject[];
  socket: WebSocket;
}

/** OpenAI's realtime voice and Gemini Live on one address. */
export class LiveVoice {
  readonly callers: Caller[] = [];
  /** For tests: the HTTP status with which it turns away whoever comes. */
  refuses?: number;
  baseUrl = '';
  readonly #http = createServer(({ url }, response) => {
    if (!url?.endsWith('/models')) return response.writeHead(404).end();
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(voiceModels));
  });
  readonly #sockets = new WebSocketServer({ noServer: true });

  private constructor(mind: Mind) {
    this.#http.on('upgrade', (request, socket, head) => {
      if (this.refuses) return socket.end(`HTTP/1.1 ${this.refuses} No\r\nconnection: close\r\n\r\n`);
      this.#sockets.handleUpgrade(request, socket, head, (caller) => {
        const { url: path = '/', headers } = request;
        const messages: JsonObject[] = [];
        this.callers.push({ path, headers, messages, socket: caller });
        const send = (message: object) => caller.send(JSON.stringify(message));
        const take = path.includes('BidiGenerateContent') ? geminiVoice(send, mind) : gptVoice(send, mind);
        caller.on('message', (data) => {
          const message = asObject(JSON.parse(data.toString()));
          if (message.type !== 'input_audio_buffer.append' && !message.realtimeInput) messages.push(message);
          take(message);
        });
      });
    });
  }

  static async start(mind: Partial<Mind> = {}): Promise<LiveVoice> {
    const voice = new LiveVoice(wholeMind(mind));
    voice.baseUrl = await listenOnLoopback(voice.#http);
    return voice;
  }

  close(): void {
    for (const { socket } of this.callers) socket.terminate();
    closeAtOnce(this.#http);
  }
}
