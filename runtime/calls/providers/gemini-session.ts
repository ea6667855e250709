import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { MadeAnswers } from '../voices/spoken-answers.ts';
import type { VoiceEvents, VoiceSession } from '../voices/voice-engine.ts';
import { answerHandOver, answerTool, maxTextLength, noteToPassOn, quietText } from './hand-over.ts';
import { PcmResampler } from './pcm-resampler.ts';
import { SpeechEdges } from './speech-edges.ts';
import type { VoiceLine } from './voice-socket.ts';

// Somebody coughed when no answer has begun by then.
const answerWaitMs = 3 * secondMs;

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
    this.#put({ text: `${head}\n${instructions}${quiet}`, key: 'redirect' });
  }

  setQuiet(quiet: boolean): void {
    this.#quiet = quiet;
    const rule = quiet ? quietText : 'I speak as before: I answer when the person speaks.';
    this.#put({ text: `[From now on] ${rule}`, key: 'quiet' });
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
    const said = turns.map(({ text }) => ({ role: 'user', parts: [{ text: firstChars(text, maxTextLength) }] }));
    this.line.send({ clientContent: { turns: said, turnComplete } });
    if (!turnComplete) return;
    this.#isAsked = true;
    this.#awaitAnswer();
  }
}
