import { clamp } from '../../../common/clamp.ts';
import { asObject, asText, type JsonObject, trimmed, tryParseJson } from '../../../common/json.ts';
import { voiceFor } from '../../../common/models/realtime-voices.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { accountHeaders } from '../../models/http/account-headers.ts';
import { type MadeAnswers, SpokenAnswers } from '../voices/spoken-answers.ts';
import type { VoiceConfig, VoiceEvents, VoiceSession } from '../voices/voice-engine.ts';
import { answerHandOver, answerTool, maxTextLength, noteToPassOn, quietText, voiceFunctions } from './hand-over.ts';
import { endOfSpeech, LastWords } from './last-words.ts';
import { openVoiceSocket, type ProviderAccess, type VoiceLine, voiceTexts } from './voice-socket.ts';

const errorTexts: [RegExp, string][] = [
  [/invalid_api_key|authentication/i, voiceTexts.keyRefused],
  [/model_not_found|not_found/i, voiceTexts.noModel],
  [/rate_limit|quota/i, voiceTexts.rateLimited],
];

/** OpenAI's realtime voice, or one of a server that speaks its protocol. */
export function gptRealtime(
  access: ProviderAccess,
  config: VoiceConfig,
  events: VoiceEvents,
  signal?: AbortSignal,
): Promise<GptSession> {
  const answers = new SpokenAnswers(access.services.clock, events, access.play);
  const protocol = {
    url: `${access.baseUrl.replace(/^http/i, 'ws')}/realtime?model=${encodeURIComponent(access.model)}`,
    headers: accountHeaders(access.key),
    confirms(frame: JsonObject) {
      if (frame.type === 'error') throw new Error(gptErrorText(frame));
      return frame.type === 'session.created';
    },
    begin: (line: VoiceLine) => new GptSession(line, access.model, config, events, answers),
    closeTexts: { 1008: voiceTexts.keyRefused, 4001: voiceTexts.keyRefused },
  };
  return openVoiceSocket(access, protocol, events, signal);
}

const bytesPerMs = 48;
const maxPartials = 8;

/** Speaks the events of OpenAI's realtime voice, on a session that the provider has just confirmed. */
export class GptSession implements VoiceSession {
  readonly transport = 'socket';
  #instructions: string;
  #quiet = false;
  #personSpeaks = false;
  /** Ids of what the person says, or has just said, as long as it is not written down. */
  readonly #unwritten = new Set<string>();
  readonly #lastWords = new LastWords();
  /** The provider makes an answer, or we have asked for one. */
  #answering = false;
  #requested = false;
  /** One more answer is wanted once it is the voice's turn, however often it was asked for. */
  #respondAfter = false;
  /** The person has said something into a quiet voice, which nothing has answered yet. */
  #owes = false;
  /** The provider heard the person, and cut the answer off itself. */
  #cutByProvider = false;
  #playing?: { id: string; bytes: number };
  /** Of the answer that it speaks, as far as it is written down. */
  #said = '';
  /** Ids of the lines that it was told to say: those that wait for an answer, and those whose answer has no sound yet. */
  #told: string[] = [];
  #begun: string[] = [];
  #lastId = 0;
  /** Ids of the lines that a newer one of their kind takes the place of. */
  readonly #informed = new Map<string, string>();
  readonly #partials = new Map<string, string>();

  constructor(
    private readonly line: VoiceLine,
    model: string,
    config: VoiceConfig,
    private readonly events: VoiceEvents,
    private readonly answers: MadeAnswers,
  ) {
    this.#instructions = config.instructions;
    line.send(gptSetup(model, config));
  }

  sendAudio(pcm: Uint8Array): void {
    if (pcm.length === 0) return;
    const audio = Buffer.from(pcm.buffer, pcm.byteOffset, pcm.length).toString('base64');
    this.line.send({ type: 'input_audio_buffer.append', audio });
  }

  interrupt(given?: number): void {
    const heardMs = this.answers.cut(given);
    this.#respondAfter = this.#owes = false;
    for (const id of [...this.#told, ...this.#begun]) this.#deleteItem(id);
    this.#told = [];
    this.#begun = [];
    if (this.#requested || (this.#answering && !this.#cutByProvider)) {
      this.line.send({ type: 'response.cancel' });
      this.#cutByProvider = true;
    }
    const item = this.#playing;
    if (!item || heardMs === undefined) return;
    this.#playing = undefined;
    const audio_end_ms = clamp(Math.round(heardMs), 0, Math.floor(item.bytes / bytesPerMs));
    this.line.send({ type: 'conversation.item.truncate', item_id: item.id, content_index: 0, audio_end_ms });
  }

  typed(text: string): void {
    this.#addItem('user', text);
  }

  tell(text: string): void {
    const id = this.#newId('told');
    this.#addItem('user', noteToPassOn(text), id);
    this.#told.push(id);
    this.#respond();
  }

  inform(text: string, key?: string): void {
    const earlier = key === undefined ? undefined : this.#informed.get(key);
    if (earlier) this.#deleteItem(earlier);
    const id = this.#newId('inf');
    if (key !== undefined) this.#informed.set(key, id);
    this.#addItem('system', text, id);
  }

  redirect(instructions: string): void {
    this.#instructions = instructions;
    this.line.send(gptRules(instructions, this.#quiet, false));
  }

  setQuiet(quiet: boolean): void {
    this.#quiet = quiet;
    this.line.send(gptRules(this.#instructions, quiet, true));
    // Whoever found that it is asked did so after the person's words, to which the provider makes no answer any more.
    if (!quiet && this.#owes) this.#respond();
  }

  drain(ms: number): Promise<void> | undefined {
    if (this.#unwritten.size === 0) return undefined;
    this.interrupt();
    this.sendAudio(endOfSpeech);
    return this.#lastWords.wait(ms);
  }

  close(): void {
    this.line.close();
  }

  /** The connection is over. */
  ended(): void {
    tellText(this.#said, (text) => this.answers.words(text));
    this.answers.close();
  }

  handle(frame: JsonObject): void {
    const { events, answers } = this;
    // Nobody hears its answer.
    if (this.#lastWords.isAwaited && !/^(input_audio|conversation)/.test(asText(frame.type))) return;
    switch (frame.type) {
      case 'input_audio_buffer.speech_started':
        this.#personSpeaks = true;
        this.#unwritten.add(asText(frame.item_id));
        this.#cutByProvider = this.#answering;
        events.speechStarted();
        break;
      case 'input_audio_buffer.speech_stopped':
        this.#personSpeaks = false;
        events.speechStopped();
        // Only a quiet voice does not answer by itself now, and its answer sees what waits.
        this.#owes = this.#quiet;
        if (this.#quiet) this.#respondIfWanted();
        else this.#respondAfter = false;
        break;
      case 'conversation.item.input_audio_transcription.delta':
        this.#heardPartial(asText(frame.item_id), asText(frame.delta));
        break;
      case 'conversation.item.input_audio_transcription.completed':
        this.#partials.delete(asText(frame.item_id));
        tellText(frame.transcript, (text) => events.heard(text));
        this.#written(asText(frame.item_id));
        break;
      case 'conversation.item.input_audio_transcription.failed':
        this.#written(asText(frame.item_id));
        break;
      case 'response.created':
        this.#answering = true;
        this.#personSpeaks = this.#requested = this.#cutByProvider = this.#owes = false;
        this.#playing = undefined;
        this.#begun.push(...this.#told.splice(0));
        answers.begin(this.#begun.length === 0);
        break;
      case 'response.output_audio.delta':
      case 'response.audio.delta':
        this.#sound(asText(frame.item_id), Buffer.from(asText(frame.delta), 'base64'));
        break;
      case 'response.output_audio_transcript.delta':
      case 'response.audio_transcript.delta':
        this.#said += asText(frame.delta);
        break;
      case 'response.output_audio_transcript.done':
      case 'response.audio_transcript.done':
        this.#said = '';
        tellText(frame.transcript, (text) => answers.words(text));
        break;
      case 'response.function_call_arguments.done':
        void this.#callFunction(frame);
        break;
      case 'response.done':
        this.#answering = this.#cutByProvider = false;
        this.#said = '';
        answers.made();
        this.#respondIfWanted();
        break;
      case 'error':
        this.#error(frame);
        break;
    }
  }

  #written(id: string): void {
    this.#unwritten.delete(id);
    if (this.#unwritten.size === 0) this.#lastWords.came();
  }

  #heardPartial(id: string, delta: string): void {
    const text = (this.#partials.get(id) ?? '') + delta;
    this.#partials.set(id, text);
    const [oldest] = this.#partials.keys();
    if (this.#partials.size > maxPartials && oldest !== undefined) this.#partials.delete(oldest);
    tellText(text, (words) => this.events.heardPartial(words));
  }

  #sound(id: string, pcm: Buffer): void {
    this.#begun = [];
    if (id) {
      if (this.#playing?.id !== id) this.#playing = { id, bytes: 0 };
      this.#playing.bytes += pcm.length;
    }
    this.answers.sound(pcm);
  }

  async #callFunction({ call_id, name, arguments: given }: JsonObject): Promise<void> {
    if (typeof call_id !== 'string') return;
    const args = tryParseJson(asText(given));
    const handedOver = answerHandOver(asText(name), args, this.events);
    const output = handedOver ? JSON.stringify(handedOver) : await answerTool(asText(name), args, this.events);
    this.line.send({ type: 'conversation.item.create', item: { type: 'function_call_output', call_id, output } });
    this.#respond();
  }

  #error(frame: JsonObject): void {
    const code = gptErrorCode(frame);
    // Our request and the provider's own step crossed on the way.
    if (code === 'response_cancel_not_active') return;
    this.#requested = false;
    if (code === 'conversation_already_has_active_response') this.#respondAfter = true;
    else this.events.error(gptErrorText(frame));
  }

  #respond(): void {
    this.#respondAfter = true;
    this.#respondIfWanted();
  }

  #respondIfWanted(): void {
    if (!this.#respondAfter || this.#answering || this.#requested || this.#personSpeaks) return;
    this.#respondAfter = false;
    this.#requested = true;
    this.line.send({ type: 'response.create' });
  }

  #newId(kind: string): string {
    return `item_${kind}_${++this.#lastId}`;
  }

  #addItem(role: 'user' | 'system', text: string, id?: string): void {
    const content = [{ type: 'input_text', text: firstChars(text, maxTextLength) }];
    this.line.send({ type: 'conversation.item.create', item: { type: 'message', ...(id && { id }), role, content } });
  }

  #deleteItem(item_id: string): void {
    this.line.send({ type: 'conversation.item.delete', item_id });
  }
}

function tellText(given: unknown, tell: (text: string) => void): void {
  const text = trimmed(given);
  if (text) tell(text);
}

const format = { type: 'audio/pcm', rate: 24_000 };

function gptSetup(model: string, { instructions, voice, speed, vocabulary }: VoiceConfig): object {
  return {
    type: 'session.update',
    session: {
      type: 'realtime',
      model,
      instructions,
      output_modalities: ['audio'],
      audio: {
        input: {
          format,
          transcription: {
            model: 'gpt-4o-mini-transcribe',
            ...(vocabulary && { prompt: vocabulary }),
          },
          turn_detection: turnDetection(false),
        },
        output: {
          format,
          voice: voiceFor('openai', voice, [], 'marin'),
          ...(speed !== undefined && { speed }),
        },
      },
      tools: voiceFunctions.map((tool) => ({ type: 'function', ...tool })),
      tool_choice: 'auto',
    },
  };
}

/** `turns`: whether the voice answers by itself has changed as well. */
function gptRules(instructions: string, quiet: boolean, turns: boolean): object {
  return {
    type: 'session.update',
    session: {
      type: 'realtime',
      instructions: quiet ? `${instructions}\n\n${quietText}` : instructions,
      ...(turns && { audio: { input: { turn_detection: turnDetection(quiet) } } }),
    },
  };
}

function turnDetection(quiet: boolean): object {
  return { type: 'server_vad', create_response: !quiet, interrupt_response: true };
}

function gptErrorCode(frame: JsonObject): string {
  const { code, type } = asObject(frame.error);
  return asText(typeof code === 'string' ? code : type);
}

function gptErrorText(frame: JsonObject): string {
  const code = gptErrorCode(frame);
  const known = errorTexts.find(([pattern]) => pattern.test(code));
  if (known) return known[1];
  const shown = code.replace(/[^\w.-]/g, '').slice(0, 60);
  return shown ? `The realtime model reported an error (${shown}).` : 'The realtime model reported an error.';
}
