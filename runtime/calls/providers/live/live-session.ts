import { asObject, asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import { redactTokens } from '../../../../common/redaction/redact-tokens.ts';
import type { VoiceEvents, VoiceSession } from '../../voices/voice-engine.ts';
import type { ProviderAccess } from '../voice-socket.ts';
import { ControlLine } from './control-line.ts';
import type { LivePass } from './create-live-call.ts';
import type { LiveDialect } from './live-dialect.ts';
import { LiveTurns } from './live-turns.ts';
import { OutputMute } from './output-mute.ts';
import { splitByBytes } from './split-by-bytes.ts';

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
