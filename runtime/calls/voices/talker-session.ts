import { isAgentTextLine } from '../../../common/chats/line-rules.ts';
import { humanId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { quietText } from '../providers/hand-over.ts';
import type { TalkerVoice } from '../talker/talker-voice.ts';
import { stoppedFreely } from '../words/talker/talker-notes.ts';
import { stoppedRules } from '../work/call-stops.ts';
import { ReadAloud } from './read-aloud.ts';
import { UnreadNotes } from './unread-notes.ts';
import type { VoiceEngine, VoiceEvents, VoiceSession } from './voice-engine.ts';

const maxNoteLength = 1200;
const recentLines = 20;

export interface TalkerOptions {
  services: Pick<Services, 'chats' | 'bus' | 'secrets' | 'log'>;
  talker: Pick<TalkerVoice, 'cut' | 'note' | 'unheard' | 'wasHeard'>;
  chatId: string;
  callId: string;
}

/** The free voice: devices hear and read aloud, and a text model answers. */
export function talkerEngine(options: TalkerOptions): VoiceEngine {
  return async (_, events) => ({ session: new TalkerSession(options, events) });
}

class TalkerSession implements VoiceSession {
  readonly transport = 'device-speech';
  readonly #stopListening: (() => void)[];
  readonly #unreadNotes: UnreadNotes;
  readonly #taken = new Set<string>();
  readonly #readAloud: ReadAloud;
  #quiet = false;
  #closed = false;

  constructor(
    private readonly options: TalkerOptions,
    private readonly events: VoiceEvents,
  ) {
    const { services, chatId } = options;
    const take = (line: Message) => this.#take(line);
    this.#unreadNotes = new UnreadNotes(services, chatId);
    this.#readAloud = new ReadAloud(events, {
      line: (id) => services.chats.message(id),
      wasHeard: (line, heardChars) => options.talker.wasHeard(line, heardChars),
      unheard: (line) => options.talker.unheard(line),
    });
    this.#stopListening = [services.bus.on('message.created', take), services.bus.on('message.updated', take)];
  }

  interrupt(): void {
    const { talker, chatId, callId } = this.options;
    talker.cut(chatId, callId);
  }

  inform(given: string, key?: string): void {
    const text = this.#safe(given);
    if (!text) return;
    const note = `For me to know, not to say unless it fits or I am asked: ${text}`;
    this.#note(note, { key: key && `inform:${key}` }, text, key);
  }

  tell(given: string): void {
    const { services, chatId } = this.options;
    const text = this.#safe(given);
    const recent = text ? services.chats.messages(chatId, { limit: recentLines }) : [];
    // It reads the lines of the chat itself.
    if (!text || recent.some((line) => isAgentTextLine(line) && line.body.trim() === given.trim())) return;
    const quoted = text.replaceAll('"', "'");
    this.#note(`Something to tell the person now, in my own words, short: "${quoted}"`, { say: true }, text);
  }

  redirect(given: string): void {
    const text = this.#safe(given === stoppedRules ? `${given} ${stoppedFreely}` : given);
    if (!text) return;
    const rules = `New standing rules for me from now on – they replace my earlier ones: ${text}`;
    this.#note(this.#quiet ? `${rules} ${quietText}` : rules, { key: 'redirect' }, text, 'redirect');
  }

  setQuiet(quiet: boolean): void {
    this.#quiet = quiet;
    const text = quiet
      ? `From now on: ${quietText}`
      : 'From now on I speak as before: I answer when the person speaks.';
    this.#note(text, { key: 'quiet' }, text, 'quiet');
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
    if (authorId === humanId) {
      this.#taken.add(id);
      this.events.heard(body.trim());
    } else if (line.authorKind === 'agent' && meta.call?.voice === 'talker') {
      this.#taken.add(id);
      this.#readAloud.await(id);
    }
  }

  /** `plain` stands in the chat when the free voice does not run for the call. */
  #note(text: string, options: { key?: string; say?: boolean }, plain: string, key?: string): void {
    const { talker, chatId, callId } = this.options;
    if (!this.#closed && !talker.note(chatId, callId, text, options)) this.#unreadNotes.post(plain, key);
  }

  #safe(text: string): string {
    return firstChars(oneLine(this.options.services.secrets.redact(text)), maxNoteLength);
  }
}
