import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { voiceFor } from '../../../common/models/realtime-voices.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { accountHeaders } from '../../models/http/account-headers.ts';
import { type MadeAnswers, SpokenAnswers } from '../voices/spoken-answers.ts';
import type { VoiceConfig, VoiceEvents, VoiceSession } from '../voices/voice-engine.ts';
import {
  answerHandOver,
  answerTool,
  maxTextLength,
  noteToPassOn,
  quietText,
  type VoiceFunction,
  voiceFunctions,
} from './hand-over.ts';
import { endOfSpeech, LastWords } from './last-words.ts';
import { SpeechEdges } from './speech-edges.ts';
import { openVoiceSocket, type ProviderAccess, type VoiceLine } from './voice-socket.ts';

const path = '/ws/google.ai.generativelanguage.v1beta.GenerativeService.BidiGenerateContent';

export function geminiLive(
  access: ProviderAccess,
  config: VoiceConfig,
  events: VoiceEvents,
  signal?: AbortSignal,
): Promise<GeminiSession> {
  const answers = new SpokenAnswers(access.services.clock, events, access.play);
  const protocol = {
    url: new URL(access.baseUrl).origin.replace(/^http/, 'ws') + path,
    headers: accountHeaders(access.key, 'x-goog-api-key'),
    setup: geminiSetup(access.model, config),
    confirms: (frame: object) => 'setupComplete' in frame,
    begin: (line: VoiceLine) => new GeminiSession(line, events, answers),
    closeTexts: {
      1007: 'Gemini Live refused the session setup.',
      1008: 'Gemini Live refused the session: check the API key and the model.',
    },
  };
  return openVoiceSocket(access, protocol, events, signal);
}

const maxVocabularyLength = 1000;

export function geminiSetup(model: string, { instructions, voice, vocabulary }: VoiceConfig): object {
  const spelling = vocabulary
    ? `\n\nNames and terms the person uses (I spell them like this): ${firstChars(vocabulary, maxVocabularyLength)}`
    : '';
  return {
    setup: {
      model: model.startsWith('models/') ? model : `models/${model}`,
      generationConfig: {
        responseModalities: ['AUDIO'],
        speechConfig: { voiceConfig: { prebuiltVoiceConfig: { voiceName: voiceFor('google', voice, [], 'Kore') } } },
      },
      systemInstruction: { parts: [{ text: instructions + spelling }] },
      tools: [{ functionDeclarations: voiceFunctions.map(geminiTool) }],
      inputAudioTranscription: {},
      outputAudioTranscription: {},
    },
  };
}

/** Every parameter is a text there. */
function geminiTool({ name, description, parameters }: VoiceFunction): object {
  const { properties, required } = asObject(parameters);
  const given = Object.entries(asObject(properties)).map(([key, value]) => {
    const { description: about, enum: choices } = asObject(value);
    return [key, { type: 'STRING', description: about, ...(choices !== undefined && { enum: choices }) }];
  });
  return {
    name,
    description,
    parameters: {
      type: 'OBJECT',
      properties: Object.fromEntries(given),
      ...(Array.isArray(required) && required.length > 0 && { required }),
    },
  };
}

// Somebody coughed when no answer has begun by then.
const answerWaitMs = 3 * secondMs;

const rulesKey = 'redirect';

interface Turn {
  text: string;
  respond?: boolean;
  key?: string;
}

/** Speaks the messages of Gemini Live, on a session that the provider has just confirmed. */
export class GeminiSession implements VoiceSession {
  readonly transport = 'socket';
  readonly #resampler = new PcmResampler();
  readonly #edges: SpeechEdges;
  readonly #lastWords = new LastWords();
  #quiet = false;
  #answering = false;
  /** Nobody is to hear the rest of the answer, or the one that we have just asked for. */
  #cut = false;
  /** The answer was told as far as it went. The provider, which cannot be stopped, makes the rest all the same. */
  #isTold = false;
  #heard = '';
  #said = '';
  /** It was told something to say since its last answer began. */
  #isAsked = false;
  /** They wait while somebody speaks, because a turn of ours would cut in. */
  #held: Turn[] = [];
  /** An answer is about to begin: to what the person said, or because we asked for one. */
  #answerWait?: NodeJS.Timeout;

  constructor(
    private readonly line: VoiceLine,
    private readonly events: VoiceEvents,
    private readonly answers: MadeAnswers,
  ) {
    this.#edges = new SpeechEdges(
      () => {
        this.#answerBegins();
        this.#cut &&= this.#answering;
        events.speechStarted();
      },
      () => {
        events.speechStopped();
        this.#awaitAnswer();
      },
    );
  }

  sendAudio(pcm: Uint8Array): void {
    this.#edges.push(pcm);
    const sound = this.#resampler.push(pcm);
    if (sound.length === 0) return;
    const data = Buffer.from(sound.buffer).toString('base64');
    this.line.send({ realtimeInput: { audio: { data, mimeType: 'audio/pcm;rate=16000' } } });
  }

  interrupt(heardMs?: number): void {
    this.answers.cut(heardMs);
    this.#cut = this.#answering || (this.#answerWait !== undefined && !this.#edges.speaking);
    this.#held = this.#held.filter(({ respond }) => !respond);
    if (this.#answering) this.#tellAnswer();
  }

  typed(text: string): void {
    this.#put({ text });
  }

  tell(text: string): void {
    this.#put({ text: noteToPassOn(text), respond: true });
  }

  inform(text: string, key?: string): void {
    this.#put({ text: `[Status for me – not said by the person] ${text}`, key: key && `inform:${key}` });
  }

  redirect(instructions: string): void {
    const head = '[New standing instructions for me from now on – they replace my earlier ones]';
    const quiet = this.#quiet ? `\n\n${quietText}` : '';
    this.#put({ text: `${head}\n${instructions}${quiet}`, key: rulesKey });
  }

  setQuiet(quiet: boolean): void {
    this.#quiet = quiet;
    const rule = quiet ? quietText : 'I speak as before: I answer when the person speaks.';
    this.#put({ text: `[From now on] ${rule}`, key: 'quiet' });
  }

  drain(ms: number): Promise<void> | undefined {
    const isAnswered = this.#answerWait === undefined || this.#isAsked;
    if (isAnswered && !this.#edges.speaking && !this.#heard) return undefined;
    this.interrupt();
    this.sendAudio(endOfSpeech);
    return this.#lastWords.wait(ms);
  }

  close(): void {
    this.line.close();
  }

  /** The connection is over. */
  ended(): void {
    this.#edges.close();
    this.#answerBegins();
    this.#flushHeard();
    this.#flushSaid();
    this.answers.close();
  }

  handle(frame: JsonObject): void {
    const content = asObject(frame.serverContent);
    const heard = asText(asObject(content.inputTranscription).text);
    if (heard) {
      this.#heard += heard;
      const text = oneLine(this.#heard);
      if (text) this.events.heardPartial(text);
    }
    const { parts } = asObject(content.modelTurn);
    if (this.#lastWords.isAwaited) {
      // Nobody hears its answer. That it begins one, after the one that they spoke over, tells that it has heard all.
      const answers = Array.isArray(parts) || frame.toolCall !== undefined;
      if (answers && !this.#answering && this.#heard) this.#lastWords.came();
      if (content.interrupted === true || content.turnComplete === true) this.#answering = false;
      return;
    }
    if (Array.isArray(parts)) this.#answer(asObjects(parts));
    const said = asText(asObject(content.outputTranscription).text);
    if (said) {
      this.#flushHeard();
      if (!this.#isTold) this.#said += said;
    }
    if (content.interrupted === true) {
      this.#edges.begin();
      this.#endAnswer();
    }
    if (content.turnComplete === true) {
      this.#flushHeard();
      this.#endAnswer();
    }
    const calls = asObjects(asObject(frame.toolCall).functionCalls);
    if (calls.length > 0) void this.#callFunctions(calls);
  }

  #answer(parts: JsonObject[]): void {
    this.#flushHeard();
    if (!this.#answering) {
      this.#answering = true;
      this.#answerBegins();
      this.answers.begin(!this.#isAsked);
      this.#isAsked = false;
    }
    if (this.#cut) return;
    for (const { inlineData } of parts) {
      const data = asText(asObject(inlineData).data);
      if (data) this.answers.sound(Buffer.from(data, 'base64'));
    }
  }

  #flushHeard(): void {
    // Who begins to answer has heard the person's last word.
    if (!this.#answering) this.#edges.rest();
    const text = oneLine(this.#heard);
    this.#heard = '';
    if (text) this.events.heard(text);
  }

  #flushSaid(): void {
    const text = oneLine(this.#said);
    this.#said = '';
    if (text) this.answers.words(text);
  }

  #endAnswer(): void {
    const wasAnswering = this.#answering;
    this.#answering = this.#cut = false;
    if (wasAnswering) this.#tellAnswer();
    else this.#flushSaid();
    this.#isTold = false;
    this.#sendHeld();
  }

  #tellAnswer(): void {
    this.#flushSaid();
    if (this.#isTold) return;
    this.#isTold = true;
    this.answers.made();
  }

  #awaitAnswer(): void {
    this.#answerBegins();
    this.#answerWait = setTimeout(() => {
      this.#answerWait = undefined;
      this.#cut &&= this.#answering;
      this.#sendHeld();
    }, answerWaitMs).unref();
  }

  #answerBegins(): void {
    clearTimeout(this.#answerWait);
    this.#answerWait = undefined;
  }

  async #callFunctions(calls: JsonObject[]): Promise<void> {
    const known = calls.filter(({ id }) => typeof id === 'string');
    const answers = known.map(({ id, name, args }) => {
      const handedOver = answerHandOver(asText(name), args, this.events);
      const response = handedOver ?? answerTool(asText(name), args, this.events).then((output) => ({ output }));
      return { id, name, handedOver, response };
    });
    const inOrder = [...answers.filter((one) => one.handedOver), ...answers.filter((one) => !one.handedOver)];
    const functionResponses = await Promise.all(
      inOrder.map(async ({ id, name, response }) => ({ id, name, response: await response })),
    );
    if (functionResponses.length > 0) this.line.send({ toolResponse: { functionResponses } });
  }

  #put(turn: Turn): void {
    if (turn.key !== undefined) this.#held = this.#held.filter(({ key }) => key !== turn.key);
    this.#held.push(turn);
    this.#sendHeld();
  }

  #sendHeld(): void {
    if (this.#answering || this.#answerWait || this.#edges.speaking) return;
    const turns = this.#held.splice(0);
    if (turns.length === 0) return;
    const turnComplete = turns.some(({ respond }) => respond);
    // Rules that are cut would take the place of whole ones.
    const shown = ({ text, key }: Turn) => (key === rulesKey ? text : firstChars(text, maxTextLength));
    const said = turns.map((turn) => ({ role: 'user', parts: [{ text: shown(turn) }] }));
    this.line.send({ clientContent: { turns: said, turnComplete } });
    if (!turnComplete) return;
    this.#isAsked = true;
    this.#awaitAnswer();
  }
}

/** Takes a voice from 24 to 16 kHz as it comes: two samples for each three, without any delay. */
export class PcmResampler {
  #carry: number[] = [];
  #last = 0;

  push(pcm: Uint8Array): Uint8Array<ArrayBuffer> {
    const view = new DataView(pcm.buffer, pcm.byteOffset, pcm.length);
    const samples = this.#carry;
    for (let at = 0; at + 1 < pcm.length; at += 2) samples.push(view.getInt16(at, true));
    const groups = Math.floor(samples.length / 3);
    const output = new DataView(new ArrayBuffer(4 * groups));
    for (let group = 0; group < groups; group++) {
      const a = samples[3 * group] ?? 0;
      const b = samples[3 * group + 1] ?? 0;
      const c = samples[3 * group + 2] ?? 0;
      output.setInt16(4 * group, Math.round((this.#last + 2 * a + b) / 4), true);
      output.setInt16(4 * group + 2, Math.round((b + c) / 2), true);
      this.#last = c;
    }
    this.#carry = samples.slice(3 * groups);
    return new Uint8Array(output.buffer);
  }
}
