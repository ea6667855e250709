import { isAgentTextLine } from '../../../common/chats/line-rules.ts';
import type { Message } from '../../../common/records/message.ts';
import { msPerSpokenChar } from '../../../common/sound/speech-ms.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { quietText } from '../providers/hand-over.ts';
import { keepHeard, keepUnheard } from '../talker/keep-heard.ts';
import type { TalkerCall } from '../talker/talker-call.ts';
import { stoppedFreely, unheardNote } from '../words/talker/talker-notes.ts';
import { stoppedRules } from '../work/call-stops.ts';
import { wholeWords } from './spoken-answers.ts';
import type { VoiceEngine, VoiceEvents, VoiceSession } from './voice-engine.ts';

const maxNoteLength = 1200;
const recentLines = 20;

export interface TalkerOptions {
  services: Services;
  chatId: string;
  callId: string;
  /** What its model is told and answers. */
  talker(): Pick<TalkerCall, 'cut' | 'note' | 'spokenOver'> | undefined;
}

/** The free voice: devices hear and read aloud, and a text model answers. */
export function talkerEngine(options: TalkerOptions): VoiceEngine {
  return async (_, events) => ({ session: new TalkerSession(options, events) });
}

class TalkerSession implements VoiceSession {
  readonly transport = 'device-speech';
  readonly #stopListening: (() => void)[];
  readonly #taken = new Set<string>();
  readonly #readAloud: ReadAloud;
  #quiet = false;
  #closed = false;

  constructor(
    private readonly options: TalkerOptions,
    private readonly events: VoiceEvents,
  ) {
    const { bus, chats } = options.services;
    const take = (line: Message) => this.#take(line);
    this.#readAloud = new ReadAloud(events, {
      line: (id) => chats.message(id),
      wasHeard: (line, heardChars) => this.#wasHeard(line, heardChars),
      unheard: (line) => this.#unheard(line),
    });
    this.#stopListening = [bus.on('message.created', take), bus.on('message.updated', take)];
  }

  interrupt(): void {
    this.options.talker()?.cut();
  }

  inform(text: string, key?: string): void {
    const note = `For me to know, not to say unless it fits or I am asked: ${this.#safe(text)}`;
    this.options.talker()?.note(note, { key: key && `inform:${key}` });
  }

  tell(text: string): void {
    const { services, chatId, talker } = this.options;
    const recent = services.chats.messages(chatId, { limit: recentLines });
    // It reads the lines of the chat itself.
    if (recent.some((line) => isAgentTextLine(line) && line.body.trim() === text)) return;
    const quoted = this.#safe(text).replaceAll('"', "'");
    talker()?.note(`Something to tell the person now, in my own words, short: "${quoted}"`, { say: true });
  }

  redirect(given: string): void {
    const text = this.#safe(given === stoppedRules ? `${given} ${stoppedFreely}` : given);
    const rules = `New standing rules for me from now on – they replace my earlier ones: ${text}`;
    this.options.talker()?.note(this.#quiet ? `${rules} ${quietText}` : rules, { key: 'redirect' });
  }

  setQuiet(quiet: boolean): void {
    this.#quiet = quiet;
    const text = quiet
      ? `From now on: ${quietText}`
      : 'From now on I speak as before: I answer when the person speaks.';
    this.options.talker()?.note(text, { key: 'quiet' });
  }

  reading(messageId: string, on: boolean, heardChars?: number): void {
    const { services, chatId, callId } = this.options;
    const line = services.chats.message(messageId);
    // What was said in an earlier call is not to be cut by anybody.
    const isHere = line?.conversationId === chatId && (line.meta.call?.id ?? callId) === callId;
    if (this.#closed || !isHere) return;
    if (on) this.#readAloud.begin(messageId);
    else this.#readAloud.end(messageId, heardChars);
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    for (const stop of this.#stopListening) stop();
    this.#readAloud.close();
    this.events.closed();
  }

  #take(line: Message): void {
    const { chatId, callId } = this.options;
    const { id, conversationId, kind, state, body, authorId, meta } = line;
    const isOfCall = conversationId === chatId && meta.call?.id === callId && kind === 'text' && state === 'final';
    if (!isOfCall || !body.trim() || this.#taken.has(id)) return;
    if (authorId === this.options.services.pcs.person()) {
      this.#taken.add(id);
      this.events.heard(body.trim(), id);
    } else if (line.authorKind === 'agent' && meta.call?.voice === 'talker') {
      this.#taken.add(id);
      this.#readAloud.await(id);
    }
  }

  #wasHeard(line: Message, heardChars = line.body.length): void {
    const { services, talker } = this.options;
    if (heardChars < line.body.length) talker()?.spokenOver(line.id, line.body.slice(0, heardChars).trim());
    // Being cut off may have ended it.
    const written = services.chats.message(line.id);
    if (written?.meta.call?.voice === 'talker') keepHeard(services, written, heardChars);
  }

  /** It stands in the chat, and the model does not count on it. */
  #unheard(line: Message): void {
    const { services, talker } = this.options;
    talker()?.note(unheardNote(line.body.trim()));
    if (line.meta.call?.voice === 'talker') keepUnheard(services, line);
  }

  #safe(text: string): string {
    return firstChars(oneLine(this.options.services.secrets.redact(text)), maxNoteLength);
  }
}

const beatMs = secondMs;
// By then a device that can read aloud has begun with the next line.
const unreadMs = 10 * secondMs;
/** No voice takes so many times as long as others. The device that was reading is gone, as with a page that is reloaded. */
const slowest = 2;

interface ReadAloudNeeds {
  line(id: string): Message | undefined;
  wasHeard(line: Message, heardChars?: number): void;
  /** No device has read it out. */
  unheard(line: Message): void;
}

/** Which lines of a call a device has read out. Nobody else can tell what the person has heard. */
class ReadAloud {
  /** Answers that are still to be read. */
  readonly #awaited = new Set<string>();
  #reading?: { id: string; ms: number; beat: NodeJS.Timeout };
  #unread?: NodeJS.Timeout;

  constructor(
    private readonly events: Pick<VoiceEvents, 'answerStarted' | 'answerDelta' | 'answerDone' | 'said'>,
    private readonly needs: ReadAloudNeeds,
  ) {}

  /** The answer is whole. */
  await(id: string): void {
    this.#awaited.add(id);
    this.#watch();
  }

  begin(id: string): void {
    if (this.#reading?.id === id) return;
    this.#fallSilent();
    this.#reading = { id, ms: 0, beat: setInterval(() => this.#alive(beatMs), beatMs).unref() };
    // It comes late, but it is heard.
    if (this.#isUnheard(id)) this.#awaited.add(id);
    this.#watch();
    this.events.answerStarted({ by: this.needs.line(id)?.authorId });
    this.#alive(0);
  }

  end(id: string, heardChars?: number): void {
    const isRead = this.#reading?.id === id;
    // Of one that is still being written, the rest will be read later.
    const isWhole = heardChars !== undefined || this.#awaited.has(id) || this.#isUnheard(id);
    if (isWhole) this.#heard(id, heardChars);
    if (isRead) this.#fallSilent();
    this.#watch();
  }

  /** The call is over: what has not begun is never heard. */
  close(): void {
    clearTimeout(this.#unread);
    const reading = this.#reading?.id;
    if (reading && this.#awaited.has(reading)) this.#heard(reading);
    this.#fallSilent();
    this.#giveUp();
  }

  /** The device tells at its end how much of a line was heard. Until then it can only be guessed. */
  #alive(ms: number): void {
    if (!this.#reading) return;
    this.#reading.ms += ms;
    const { body = '', meta } = this.needs.line(this.#reading.id) ?? {};
    const text = body.trim();
    // What an agent wrote by itself is shown already.
    const saying = { text, heardChars: wholeWords(text, this.#reading.ms / msPerSpokenChar) };
    this.events.answerDelta(meta?.call?.voice ? saying : undefined);
    if (this.#reading.ms < slowest * text.length * msPerSpokenChar + unreadMs) return;
    this.#fallSilent();
    this.#watch();
  }

  #isUnheard(id: string): boolean {
    return this.needs.line(id)?.meta.call?.unheard === true;
  }

  #giveUp(): void {
    for (const id of this.#awaited) {
      const line = this.needs.line(id);
      if (!line) continue;
      this.needs.unheard(line);
      this.events.said(line.body.trim(), { by: line.authorId, unheard: true });
    }
    this.#awaited.clear();
  }

  #heard(id: string, heardChars?: number): void {
    this.#awaited.delete(id);
    const line = this.needs.line(id);
    if (!line) return;
    const text = line.body.trim();
    const chars = heardChars && wholeWords(text, heardChars);
    this.needs.wasHeard(line, chars);
    const { voice, spoken, unheard } = line.meta.call ?? {};
    if (!voice) {
      // What an agent wrote by itself is known already, but not that they spoke over it.
      if (chars === undefined || chars >= text.length) return;
      this.events.said(text, { by: line.authorId, ...(chars > 0 ? { heardChars: chars } : { unheard: true }) });
    } else if ((!spoken || unheard) && chars !== 0)
      this.events.said(text, { by: line.authorId, ...(chars !== undefined && { heardChars: chars }) });
  }

  #watch(): void {
    clearTimeout(this.#unread);
    if (this.#reading || this.#awaited.size === 0) return;
    this.#unread = setTimeout(() => this.#giveUp(), unreadMs).unref();
  }

  #fallSilent(): void {
    if (!this.#reading) return;
    clearInterval(this.#reading.beat);
    this.#reading = undefined;
    this.events.answerDone();
  }
}
