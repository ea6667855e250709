import { WebSocket } from 'ws';
import { errorText } from '../../../../common/errors.ts';
import { asObject, asObjects, asText, type JsonObject, wellFormedJson } from '../../../../common/json.ts';
import { redactTokens } from '../../../../common/redaction/redact-tokens.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import type { VoiceEvents, VoiceSession } from '../../voices/voice-engine.ts';
import { dialProvider, type ProviderAccess, readFrame } from '../voice-socket.ts';
import type { LivePass } from './create-live-call.ts';
import type { LiveDialect } from './live-dialect.ts';
import { LiveTurns } from './live-turns.ts';

const pieceBytes = 500;
const keptEventIds = 500;

const normalEnds = ['', 'close_requested', 'remote_hangup'];
const endTexts = new Map([
  ['expired', 'The voice service ended the call after its longest time.'],
  ['content', 'The voice service ended the call because of what was said.'],
  ['connection_lost', 'The voice service lost the connection to the device.'],
]);

export interface LiveLink {
  services: ProviderAccess['services'];
  dialect: LiveDialect;
  pass: LivePass;
  controlUrl: string;
  /** Silences the voice on the device that plays it, or lets it be heard again. */
  mute(on: boolean): void;
}

/** Steers a live voice whose sound flows between the device and the provider. */
export class LiveSession implements VoiceSession {
  readonly transport = 'webrtc';
  readonly #line: ControlLine;
  readonly #turns: LiveTurns;
  readonly #mute: OutputMute;
  /** The same events come from the provider and over the device. */
  readonly #seen = new Set<string>();
  /** The last request for help. */
  #request?: string;
  #draining?: { done: Promise<void>; end(): void };
  #closed = false;

  constructor(
    private readonly link: LiveLink,
    private readonly events: VoiceEvents,
  ) {
    this.#turns = new LiveTurns(events);
    this.#mute = new OutputMute(link.mute);
    this.#line = new ControlLine(link.services, link.controlUrl, link.pass, {
      event: (event) => this.feed(event),
      lost: (reason) => this.#end(reason),
    });
  }

  interrupt(): void {
    if (this.#closed) return;
    this.#turns.silence();
    this.#mute.forAWhile();
  }

  inform(text: string, key?: string): void {
    const shown = key === undefined ? text : `Update (${key}, replaces the earlier one): ${text}`;
    this.#send(shown, (piece) => this.link.dialect.background(piece, this.#request));
  }

  tell(text: string): void {
    this.#turns.tell(text);
    this.#send(text, (piece) => this.link.dialect.speakable(piece, this.#request));
  }

  redirect(instructions: string): void {
    const head =
      'Background for me, nothing to answer or mention. My standing instructions now, in place of the earlier ones:';
    this.#send(`${head}\n${instructions}`, this.link.dialect.rules);
  }

  setQuiet(quiet: boolean): void {
    const text = quiet
      ? 'Quiet mode: listen. Answer only when someone speaks to you by name or asks you directly; otherwise stay silent.'
      : 'Quiet mode is over: I answer as before.';
    this.#send(text, this.link.dialect.rules);
  }

  drain(ms: number): Promise<void> {
    if (this.#closed) return Promise.resolve();
    if (this.#draining) return this.#draining.done;
    this.#turns.silence();
    this.#mute.forGood();
    this.#turns.finish();
    let end = () => {};
    const done = new Promise<void>((resolve) => {
      const timer = setTimeout(() => {
        this.#turns.flushHeard();
        resolve();
      }, ms);
      end = () => {
        clearTimeout(timer);
        resolve();
      };
    });
    this.#draining = { done, end };
    return done;
  }

  close(): void {
    this.#end();
  }

  feed(given: unknown): void {
    const event = asObject(given);
    if (this.#closed || this.#isRepeated(asText(event.event_id))) return;
    const type = asText(event.type);
    switch (type.replace(/^session\.(?!closed|ended)/, '')) {
      case 'tamsel.speech_started':
      case 'tamsel.speech_stopped':
        this.#turns.personSound(type === 'tamsel.speech_started');
        break;
      case 'tamsel.spoken_over':
        if (this.#turns.answering) this.interrupt();
        break;
      case 'input_transcript.added':
      case 'input_transcript.delta':
        this.#personWords(wordsOf(event));
        break;
      case 'output_transcript.added':
      case 'output_transcript.delta':
        this.#voiceWords(wordsOf(event));
        break;
      case 'turn.created':
      case 'turn.done':
        this.#turn(asObject(event.turn ?? event.item), type.endsWith('done'));
        break;
      case 'output_audio.done':
      case 'response.done':
        if (!this.#draining) this.#turns.finish();
        break;
      case 'delegation.created':
        this.#delegated(asObject(event.item ?? event.delegation));
        break;
      case 'usage.updated': {
        const planStatus = asText(asObject(event.usage_limit).status);
        if (planStatus) this.events.usage({ planStatus });
        break;
      }
      case 'error': {
        const said = asText(asObject(event.error).message) || asText(event.message);
        this.events.error(redactTokens(said || 'The voice service reported an error.', this.link.pass.secrets));
        break;
      }
      case 'session.closed':
      case 'session.ended':
      case 'call.ended': {
        this.#end(endText(asText(event.reason)));
      }
    }
  }

  #isRepeated(id: string): boolean {
    if (!id) return false;
    if (this.#seen.has(id)) return true;
    this.#seen.add(id);
    const [oldest] = this.#seen;
    if (this.#seen.size > keptEventIds && oldest) this.#seen.delete(oldest);
    return false;
  }

  #personWords(text: string): void {
    if (!text) return;
    if (!this.#draining) {
      if (this.#turns.answering && !this.#turns.told) this.#turns.finish();
      this.#mute.lift();
    }
    this.#turns.personWords(text);
  }

  #voiceWords(text: string): void {
    if (!text) return;
    this.#turns.flushHeard();
    if (this.#draining) {
      this.#draining.end();
    } else {
      this.#startAnswer();
      this.#turns.answerWords(text);
    }
  }

  #turn({ role, transcript }: JsonObject, done: boolean): void {
    this.#turns.told = true;
    if (role === 'user') {
      this.#turns.personTurn();
      if (!done) return;
      this.#turns.personDone(asText(transcript).trim());
      this.#draining?.end();
    } else if (role === 'assistant') {
      if (!done) this.#turns.flushHeard();
      if (this.#draining) this.#draining.end();
      else if (done) this.#turns.finish(asText(transcript));
      else this.#startAnswer();
    }
  }

  #startAnswer(): void {
    if (!this.#turns.answering) this.#mute.lift();
    this.#turns.start();
  }

  #delegated({ id, target, content }: JsonObject): void {
    if (target !== undefined && target !== 'client') return;
    this.#request = asText(id) || undefined;
    this.#turns.flushHeard();
    const parts = asObjects(content).map(({ text }) => asText(text));
    const request = (asText(content) || parts.join(' ')).trim();
    const asked = request || this.#turns.lastHeard || 'The person asked for help in the call.';
    const why = this.events.delegated(asked, 'now');
    if (why && !this.#draining) this.tell(why);
    this.#draining?.end();
  }

  #send(text: string, message: (piece: string) => object): void {
    for (const piece of splitByBytes(text, pieceBytes)) this.#line.send(message(piece));
  }

  #end(reason?: string): void {
    if (this.#closed) return;
    this.#draining?.end();
    this.#mute.close();
    this.#turns.close();
    this.#closed = true;
    this.#line.close();
    this.events.closed(reason);
  }
}

/** A reason is a text for people, or a code. */
function endText(reason: string): string | undefined {
  if (normalEnds.includes(reason)) return undefined;
  return endTexts.get(reason) ?? (/^\w+$/.test(reason) ? 'The voice service ended the call.' : reason);
}

function wordsOf({ delta, item, text }: JsonObject): string {
  return typeof delta === 'string' ? delta : asText(asObject(item).text) || asText(text);
}

const maxMuteMs = 15 * secondMs;

/** Silences a voice on the device that plays it. */
class OutputMute {
  #on = false;
  #end?: NodeJS.Timeout;

  constructor(private readonly apply: (on: boolean) => void) {}

  forAWhile(): void {
    this.forGood();
    this.#end = setTimeout(() => this.lift(), maxMuteMs).unref();
  }

  forGood(): void {
    clearTimeout(this.#end);
    this.#set(true);
  }

  lift(): void {
    clearTimeout(this.#end);
    this.#set(false);
  }

  /** The voice has ended, and stays as it is. */
  close(): void {
    clearTimeout(this.#end);
  }

  #set(on: boolean): void {
    if (on === this.#on) return;
    this.#on = on;
    this.apply(on);
  }
}

const triesAtOnce = 5;
const triesWithinMs = 15 * secondMs;
const pauseMs = 500;
const maxWaiting = 200;

interface Listener {
  event(event: JsonObject): void;
  /** It could not be opened again. */
  lost(reason: string): void;
}

/** Steers a voice whose sound goes past this runtime. What is sent while it is down waits for it. */
class ControlLine {
  #socket?: WebSocket;
  #waiting: string[] = [];
  /** When it was opened lately. */
  #tries: number[] = [];
  #pause?: NodeJS.Timeout;
  #closed = false;

  constructor(
    private readonly services: ProviderAccess['services'],
    private readonly url: string,
    private readonly pass: LivePass,
    private readonly listener: Listener,
  ) {
    this.#connect();
  }

  send(message: object): void {
    if (this.#closed) return;
    const text = wellFormedJson(message);
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.send(text);
    else this.#waiting = [...this.#waiting, text].slice(-maxWaiting);
  }

  /** The provider is told to end the call, also when the line is down right now. */
  close(): void {
    if (this.#closed) return;
    this.send({ type: 'session.close' });
    this.#closed = true;
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.close(1000, 'call ended');
  }

  #connect(): void {
    this.#tries.push(this.services.clock.now());
    let socket: WebSocket;
    try {
      socket = dialProvider(this.services, this.url, this.pass.headers);
    } catch (error) {
      this.#lost(errorText(error));
      return;
    }
    this.#socket = socket;
    socket
      .on('open', () => {
        for (const text of this.#waiting.splice(0)) socket.send(text);
        if (this.#closed) socket.close(1000, 'call ended');
      })
      .on('message', (data) => {
        const event = this.#closed ? undefined : readFrame(data);
        if (event) this.listener.event(event);
      })
      .on('error', () => {})
      .on('close', (code, reason) => this.#lost(`sideband closed (${code}${reason.length > 0 ? `: ${reason}` : ''})`));
  }

  #lost(why: string): void {
    clearTimeout(this.#pause);
    // After the end, a last try still brings the provider the news.
    if (this.#closed && this.#waiting.length === 0) return;
    const now = this.services.clock.now();
    this.#tries = this.#tries.filter((at) => Math.abs(now - at) < triesWithinMs);
    if (this.#tries.length < triesAtOnce) {
      this.#pause = setTimeout(() => this.#connect(), pauseMs * Math.max(0, this.#tries.length - 1)).unref();
    } else if (!this.#closed) {
      this.#closed = true;
      this.listener.lost(redactTokens(`The call's control line was lost: ${why}`, this.pass.secrets));
    }
  }
}

/** Pieces of at most so many bytes. A word stays whole when a blank lies in the second half of its piece. */
export function splitByBytes(text: string, maxBytes: number): string[] {
  const pieces: string[] = [];
  let piece = '';
  let bytes = 0;
  for (const char of text) {
    const size = Buffer.byteLength(char);
    if (bytes + size > maxBytes) {
      const blank = piece.lastIndexOf(' ') + 1;
      const end = blank > piece.length / 2 ? blank : piece.length;
      pieces.push(piece.slice(0, end));
      piece = piece.slice(end);
      bytes = Buffer.byteLength(piece);
    }
    piece += char;
    bytes += size;
  }
  return piece ? [...pieces, piece] : pieces;
}
