import type { ListedCall } from '../../../../../common/records/call.ts';
import type { Message } from '../../../../../common/records/message.ts';
import { coughMs } from '../../../../../common/sound/hush-times.ts';
import { firstChars } from '../../../../../common/text/cut-text.ts';
import { isEcho } from '../../../../../common/text/is-echo.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../../common/time/wait-at-most.ts';
import type { RpcClient } from '../../../foundation/link/rpc-client.ts';
import { isPassingFailure } from '../../../foundation/link/rpc-error.ts';
import type { SpeechChannel } from '../../speech-out/speech-queue.ts';
import { speakableWords } from '../../speech-text/speakable-text.ts';
import type { VoiceConversation } from '../talk-state.ts';
import type { Heard } from './hear-speech.ts';
import type { Utterance } from './mic-loop.ts';
import { PersonLines, type PersonLinesNeeds } from './person-lines.ts';
import { ChatFollower, type LineFacts, ReadingAloud } from './reading-aloud.ts';
import { Talk } from './talk.ts';

const mostTalks = 3;
/** What was said may change what is read next, but nobody waits longer for it. */
const unheardMs = 3 * secondMs;
/** A PC that only lost its link for a moment is back by then. */
const unheldMs = 10 * secondMs;
/** Hearing a sentence takes a slow PC so long. */
const lastWordsMs = 8 * secondMs;
const notCaught = 'I did not catch that. Please say it again.';
const notHeardYet = 'That could not be heard yet. Its recording is in the chat, and is tried again.';
/** Its chat says why. */
export const callEnded = 'The call has ended. Call again to go on.';
export const callDropped = 'The connection dropped and the call ended. Call again to go on.';

export class ConversationCancelled extends Error {
  override readonly name = 'ConversationCancelled';
  override readonly message = 'Voice conversation was cancelled.';
}

export interface TalkNeeds extends PersonLinesNeeds, LineFacts {
  rpc: Pick<RpcClient, 'call' | 'on' | 'onOpen' | 'subscribe' | 'unsubscribe'>;
  voice: Pick<SpeechChannel, 'speak' | 'cancel' | 'ahead'>;
  /** `why` tells the person that a conversation ended by itself. */
  changed(conversations: VoiceConversation[], why?: string): void;
  titleOf(chatId: string): string;
  hasAgents(chatId: string): boolean;
  /** Somebody else is in the call now. */
  isHeard(talk: Pick<Talk, 'chatId' | 'callId'>): boolean;
}

/** What the person says to chats, and what they hear of them. The microphone serves the first; the others are read along. */
export class VoiceTalk {
  #talks: Talk[] = [];
  /** As it was told last. */
  #isTalking = false;
  readonly #reading: ReadingAloud;
  readonly #lines: PersonLines;
  #hint?: string;
  #speaks = false;
  /** Which chat listened when the person began to speak. They may open another one before they have finished. */
  #spokenTo?: Talk;
  /** Utterances whose words are not known yet. */
  #unheard = 0;
  /** Those of them that are still waited for. */
  #awaited = 0;
  #taken: Promise<unknown> = Promise.resolve();

  constructor(private readonly needs: TalkNeeds) {
    const { rpc, voice } = needs;
    const changed = () => this.#changed();
    this.#reading = new ReadingAloud({
      voice,
      opening: ({ talk, name }) => this.#opening(talk, name),
      report: (reading) => void rpc.call('calls.reading', reading).catch(() => {}),
      changed,
    });
    this.#lines = new PersonLines(needs, {
      changed,
      missed: () => (this.#hint = notCaught),
      refused: (talk, why) => this.#end(talk, why),
    });
    const follower = new ChatFollower({
      facts: needs,
      reading: this.#reading,
      changed,
      isFirst: (talk) => talk === this.#talks[0],
      ended: (talk, isLeft) => this.#callEnded(talk, isLeft ? undefined : callEnded),
    });
    const follow = (line: Message, isNew: boolean) => {
      const talk = this.#talkIn(line.conversationId);
      if (talk) follower.line(talk, line, isNew);
      const { dictation } = line.meta;
      if (!talk || !dictation || this.#hint !== notHeardYet) return;
      this.#hint = dictation.failed ? notCaught : undefined;
      this.#changed();
    };
    rpc.on('message.created', (line) => follow(line, true));
    rpc.on('message.updated', (line) => follow(line, false));
    rpc.on('calls.state', (state) => {
      const talk = this.#talkIn(state.conversationId);
      if (talk) follower.call(talk, state);
    });
    rpc.on('calls.voiceControl', ({ callId, event }) => {
      const talk = this.#talks.find((one) => one.callId === callId);
      if (talk && event.type === 'tamsel.voice_taken' && event.holder === talk.holder) this.#callEnded(talk);
    });
    rpc.on('calls.live', ({ calls }) => {
      for (const talk of this.#talks) this.#watchHolder(talk, calls);
    });
    rpc.onOpen(() => {
      void this.#findEnded();
      for (const talk of this.#talks) void this.#readMissed(talk, follower);
    });
  }

  get isActive(): boolean {
    return this.#talks.length > 0;
  }

  /** What the person is saying, or says next, is for this chat. */
  isSpokenTo(chatId: string): boolean {
    return (this.#spokenTo ?? this.#talks[0])?.chatId === chatId;
  }

  get listensTo(): string | undefined {
    return this.#talks[0]?.chatId;
  }

  /** Nobody is there for the person's words yet, and none of them leave this window. */
  get isUnheard(): boolean {
    const [talk] = this.#talks;
    return talk !== undefined && !this.needs.isHeard(talk);
  }

  get isReading(): boolean {
    return this.#reading.now !== undefined;
  }

  /** Talks with the chat from now on; the microphone serves it. */
  async start(chatId: string, callId?: string): Promise<void> {
    const known = this.#talkIn(chatId);
    if (!known && this.#talks.length >= mostTalks)
      throw new Error(`At most ${mostTalks} voice conversations run at once. End one to start another.`);
    const talk = known ?? new Talk(chatId);
    this.#talks = [talk, ...this.#talks.filter((one) => one !== talk)];
    this.#hint = undefined;
    this.#changed();
    if (known) return;
    const { rpc } = this.needs;
    rpc.subscribe([`chat:${chatId}`]);
    try {
      const started = await rpc.call('calls.start', { conversationId: chatId, callId }).catch((error) => {
        // Without a call the chat still answers.
        if (callId !== undefined) throw error;
      });
      if (started) talk.join(started);
      if (talk.isEnded) {
        this.#leaveCall(talk);
        throw new ConversationCancelled();
      }
      talk.isStarting = false;
      this.#hold();
      this.#changed();
    } catch (error) {
      this.#end(talk);
      throw error;
    }
  }

  /** Without a chat, the one that listens. */
  stop(chatId = this.#talks[0]?.chatId): void {
    const talk = this.#talks.find((one) => one.chatId === chatId);
    if (talk) this.#end(talk);
  }

  /** The person hangs up, or does what ends it (`why`): here it is over at once. The call ends when it has their last words. */
  async hangUp(chatId: string, why?: string): Promise<void> {
    const talk = this.#talkIn(chatId);
    if (!talk) return;
    this.#talks = this.#talks.filter((one) => one !== talk);
    this.#reading.drop(talk);
    this.#hold();
    this.#changed(why);
    await waitAtMost(
      lastWordsMs,
      this.#taken.then(() => talk.sent),
    );
    this.#end(talk);
    await talk.left;
  }

  stopAll(why?: string): void {
    for (const talk of [...this.#talks]) this.#end(talk, this.#talks.length === 1 ? why : undefined);
  }

  /** The person begins or ends to speak. */
  speaking(on: boolean): void {
    this.#speaks = on;
    this.#spokenTo = on ? this.#talks[0] : undefined;
    this.#hold();
  }

  /** Somebody else in the chat's call begins to speak, or nobody does any more. */
  othersSpeak(chatId: string, on: boolean): void {
    const talk = this.#talkIn(chatId);
    if (!talk) return;
    clearTimeout(talk.spokenOver);
    talk.othersSpeak = on;
    this.#hold();
    if (on) talk.spokenOver = setTimeout(() => this.#reading.now?.talk === talk && this.#reading.cut(), coughMs);
  }

  /** The person speaks over what is being read. */
  interrupt(): void {
    const talk = this.#reading.now?.talk;
    if (!talk) return;
    talk.wasCut = true;
    this.#reading.cut();
    this.#changed();
  }

  /** Takes what was said, in the order in which it was said. Fails when it cannot be sent. */
  async said({ heard, isDoubtful }: Utterance): Promise<void> {
    const listener = this.#spokenTo ?? this.#talks[0];
    const isHeard = listener !== undefined && this.needs.isHeard(listener);
    const echoOf = isDoubtful && this.#reading.lastText;
    this.#unheard++;
    this.#awaited++;
    this.#hint = undefined;
    this.#hold();
    this.#changed();
    const take = async () => {
      try {
        const said = await heard;
        if (isHeard && !listener.isEnded) this.#take(listener, said, echoOf);
      } catch (error) {
        if (!isPassingFailure(error)) throw error;
        this.#hint = notCaught;
      } finally {
        this.#unheard--;
        this.#changed();
      }
    };
    const taking = this.#taken.then(take);
    this.#taken = taking.catch(() => {});
    void waitAtMost(unheardMs, this.#taken).then(() => {
      this.#awaited--;
      this.#hold();
    });
    await taking;
  }

  /** What the person said is lost. */
  missed(): void {
    this.#hint = notCaught;
    this.#changed();
  }

  /** Typed words go the way of the spoken ones. False when nobody talks with the chat, or nobody hears them there yet. */
  add(chatId: string, text: string): boolean {
    const talk = this.#talkIn(chatId);
    if (!talk || talk.isStarting || !text.trim() || !this.needs.isHeard(talk)) return false;
    this.#lines.say(talk, text.trim());
    return true;
  }

  /** `echoOf`: the sound may come from that line, or be a cough. */
  #take(talk: Talk, { fileId, text, deaf }: Heard, echoOf?: string): void {
    if (echoOf !== undefined) {
      if (!text || isEcho(text, [echoOf])) return;
      this.interrupt();
    }
    if (text === undefined) {
      // People hear each other, and keep no sound.
      if (!this.needs.hasAgents(talk.chatId)) return;
      // An agent that is handed a sound without its words would cost a turn for nothing.
      this.#hint = deaf ?? notHeardYet;
      if (!deaf) this.#lines.sendRecording(talk, fileId);
    } else if (!text) this.#hint = notCaught;
    // The call heard the same words through another device.
    else if (!talk.isElsewhere || !isEcho(text, talk.lately)) this.#lines.say(talk, text);
  }

  /** A call is not listed while the PC that holds it is out of reach. It may have been switched off, and nobody would hear. */
  #watchHolder(talk: Talk, calls: readonly Pick<ListedCall, 'callId'>[]): void {
    if (calls.some(({ callId }) => callId === talk.callId)) {
      clearTimeout(talk.unheld);
      talk.unheld = undefined;
    } else if (talk.callId) talk.unheld ??= setTimeout(() => this.#end(talk, callDropped), unheldMs);
  }

  /** After a loss of the link: a call may have ended meanwhile. */
  async #findEnded(): Promise<void> {
    const before = this.#talks.map((talk) => ({ talk, callId: talk.callId })).filter(({ callId }) => callId);
    if (before.length === 0) return;
    const live = await this.needs.rpc.call('calls.live').catch(() => undefined);
    for (const { talk, callId } of live ? before : []) {
      if (talk.isEnded || talk.callId !== callId) continue;
      const call = live?.calls.find((one) => one.callId === callId);
      const isMoved = !talk.joined && call?.holder !== undefined && call.holder !== talk.holder;
      if (isMoved) this.#callEnded(talk);
      // The runtime frees the seat of a device whose link stays away, unless it says that it is back.
      else if (call) this.needs.rpc.call('calls.start', { conversationId: talk.chatId, callId }).catch(() => {});
      else if (talk.isIdle) this.#callEnded(talk, callDropped);
    }
  }

  /** What was said while the link was down came by no event. */
  async #readMissed(talk: Talk, follower: ChatFollower): Promise<void> {
    const { chatId: conversationId, callId, seenSeq = 0 } = talk;
    const lines = await this.needs.rpc.call('messages.list', { conversationId, limit: 50 }).catch(() => []);
    for (const line of lines) {
      const isNew = line.seq > seenSeq && (seenSeq > 0 || line.meta.call?.id === callId);
      if (!talk.isEnded && line.kind !== 'status' && (isNew || !talk.replies.isOver(line.id)))
        follower.line(talk, line, isNew);
    }
  }

  /** It is over, or goes on without this window, which must not end it then. */
  #callEnded(talk: Talk, why?: string): void {
    talk.callId = undefined;
    this.#end(talk, why);
  }

  #end(talk: Talk, why?: string): void {
    if (talk.isEnded) return;
    talk.isEnded = true;
    this.#talks = this.#talks.filter((one) => one !== talk);
    this.#reading.drop(talk);
    clearTimeout(talk.spokenOver);
    clearTimeout(talk.unheld);
    this.#hold();
    this.#leaveCall(talk);
    this.needs.rpc.unsubscribe([`chat:${talk.chatId}`]);
    this.#changed(why);
  }

  #leaveCall(talk: Talk): void {
    const { callId } = talk;
    if (callId) talk.left = this.needs.rpc.call('calls.end', { callId }).catch(() => {});
  }

  #hold(): void {
    this.#reading.hold(this.#speaks || this.#awaited > 0 || this.#talks.some(({ othersSpeak }) => othersSpeak));
  }

  #talkIn(chatId: string): Talk | undefined {
    return this.#talks.find((talk) => talk.chatId === chatId);
  }

  #opening(talk: Talk, name = ''): string {
    const title =
      talk === this.#talks[0] ? '' : firstChars(speakableWords(this.needs.titleOf(talk.chatId)), 80) || 'Another chat';
    const parts = [title, firstChars(speakableWords(name), 60)].filter(Boolean);
    return parts.length > 0 ? `${parts.join(', ')}: ` : '';
  }

  #changed(why?: string): void {
    // What comes late of a call that is over must not close the microphone that the next one opens.
    if (this.#talks.length === 0 && !this.#isTalking) return;
    this.#isTalking = this.#talks.length > 0;
    const conversations = this.#talks.map((talk, at) => ({
      conversationId: talk.chatId,
      status: this.#statusOf(talk),
      listening: at === 0,
      queued: this.#reading.queued(talk),
      ...(at === 0 && this.#hint && { hint: this.#hint }),
    }));
    this.needs.changed(conversations, why);
  }

  #statusOf(talk: Talk): VoiceConversation['status'] {
    if (talk.isStarting) return 'starting';
    if (this.#reading.now?.talk === talk) return 'speaking';
    if (talk === this.#talks[0] && this.#unheard > 0) return 'transcribing';
    return talk.sending > 0 || talk.awaited ? 'responding' : 'listening';
  }
}
