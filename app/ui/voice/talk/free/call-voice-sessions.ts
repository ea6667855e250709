import { errorText } from '../../../../../common/errors.ts';
import type { Message } from '../../../../../common/records/message.ts';
import { notePerson } from '../../../foundation/person-here.ts';
import { AnswerWait } from './answer-wait.ts';
import { MicLoop, type MicLoopNeeds } from './mic-loop.ts';
import type { TalkMicrophone } from './talk-microphone.ts';
import { ConversationCancelled, type TalkNeeds, VoiceTalk } from './voice-talk.ts';

/** Where nobody takes the app's voice out of the sound, its echo is over by then. */
const echoMs = 450;

export interface SessionNeeds extends Omit<TalkNeeds, 'voice'> {
  voice: TalkNeeds['voice'] & { warm(): void };
  /** What comes out of this window's speaker. */
  output: { speaking(lookBackMs: number): boolean; echoes(): boolean; pauses(): boolean; pause(on: boolean): void };
  microphone: Pick<MicLoopNeeds, 'isMuted' | 'isCutOff' | 'hearsForFree' | 'turnModels'> & {
    hear(recording: Blob, chatId?: string): ReturnType<MicLoopNeeds['hear']>;
    /** Why there is none. */
    problem(): string | undefined;
    open(onSamples: Parameters<MicLoopNeeds['open']>[0], onLost: (error: unknown) => void): Promise<TalkMicrophone>;
  };
  /** The person begins to speak, or stops. */
  speaks(on: boolean): void;
  /** Runs while the microphone is open. Gives what ends it. */
  whileOpen(stopAll: (why?: string) => void): () => void;
}

/** All that this window says and hears by the free voice: one microphone, for as long as any conversation runs. */
export class CallVoiceSessions {
  readonly #talk: VoiceTalk;
  readonly #meter: AnswerWait;
  #loop?: MicLoop;
  #microphone?: TalkMicrophone;
  #opening?: Promise<void>;
  #release = () => {};
  /** A start that sees it change was cancelled. */
  #stops = 0;

  constructor(private readonly needs: SessionNeeds) {
    const { rpc, voice } = needs;
    this.#meter = new AnswerWait(Date.now, (turn) => void rpc.call('calls.turn', turn).catch(() => {}));
    const see = (line: Message) => this.#meter.seen(line);
    rpc.on('message.created', see);
    rpc.on('message.updated', see);
    this.#talk = new VoiceTalk({
      ...needs,
      sent: (line) => this.#meter.sent(line),
      voice: {
        ...voice,
        speak: (text, done) => {
          this.#meter.spoken();
          voice.speak(text, done);
        },
      },
      changed: (conversations, why) => {
        if (conversations.length === 0) this.#close();
        needs.changed(conversations, why);
      },
    });
  }

  get isActive(): boolean {
    return this.#loop !== undefined;
  }

  /** The microphone serves this chat from now on. */
  async start(chatId: string, callId?: string): Promise<void> {
    const stops = this.#stops;
    const isFirst = !this.#opening;
    this.#opening ??= this.#open();
    try {
      await this.#opening;
      if (stops !== this.#stops) throw new ConversationCancelled();
      await this.#talk.start(chatId, callId);
      if (isFirst) this.needs.voice.warm();
    } catch (error) {
      // Whatever stopped it has closed the microphone, and the next start may be opening one.
      if (stops !== this.#stops) throw new ConversationCancelled();
      if (!this.#talk.isActive) this.#close();
      throw error;
    }
  }

  add(chatId: string, text: string): boolean {
    return this.#talk.add(chatId, text);
  }

  othersSpeak(chatId: string, on: boolean): void {
    this.#talk.othersSpeak(chatId, on);
  }

  changeMicrophone(): void {
    this.#microphone?.change();
  }

  /** Without a chat, the one that listens. */
  stop(chatId?: string): void {
    this.#stops++;
    this.#talk.stop(chatId);
    if (!this.#talk.isActive) this.#close();
  }

  /** Settles when the call has what the person was saying, and has ended. */
  async hangUp(chatId: string): Promise<void> {
    this.#stops++;
    if (this.#talk.listensFor(chatId)) this.#loop?.finish();
    const over = this.#talk.hangUp(chatId);
    if (!this.#talk.isActive) this.#close();
    await over;
  }

  stopAll(why?: string): void {
    this.#stops++;
    this.#talk.stopAll(why);
    this.#close();
  }

  async #open(): Promise<void> {
    const { microphone, output, whileOpen, speaks } = this.needs;
    const problem = microphone.problem();
    if (problem) throw new Error(problem);
    let opened: TalkMicrophone | undefined;
    let hearsVoice = false;
    const fail = (error: unknown) => {
      if (this.#loop === loop) this.stopAll(errorText(error) || 'The utterance could not be sent.');
    };
    const loop = new MicLoop(
      {
        ...microphone,
        isMuted: () => microphone.isMuted() || this.#talk.isUnheard,
        hear: (recording) => microphone.hear(recording, this.#talk.listensTo),
        open: async (onSamples) => {
          opened = await microphone.open(onSamples, fail);
          if (this.#loop === loop) this.#microphone = opened;
          return opened;
        },
        isDeaf: () => {
          // The echo of a system voice may be cancelled or not: that shows when it pauses.
          const mayHearVoice = output.echoes() && (hearsVoice || !output.pauses());
          const hearsItself = !opened?.cancelsEcho || mayHearVoice;
          return hearsItself && output.speaking(echoMs);
        },
        // Nobody tells exactly when a system voice is over.
        isReading: (agoMs) => this.#talk.isReading || output.speaking(output.echoes() ? echoMs : agoMs),
        hush: (on) => output.pause(on),
        hearsApp: () => (hearsVoice ||= output.echoes()),
        now: Date.now,
      },
      {
        speaking: (on) => {
          notePerson();
          this.#talk.speaking(on);
          speaks(on);
        },
        interrupts: () => this.#talk.interrupt(),
        said: (utterance) => {
          this.#meter.spoke(utterance.endedAt);
          utterance.heard.then(
            ({ by }) => this.#meter.heard(by),
            () => {},
          );
          this.#talk.said(utterance).catch(fail);
        },
        missed: () => this.#talk.missed(),
      },
    );
    this.#loop = loop;
    await loop.open();
    if (this.#loop !== loop) throw new ConversationCancelled();
    this.#release = whileOpen((why) => this.stopAll(why));
  }

  #close(): void {
    const loop = this.#loop;
    this.#loop = this.#opening = this.#microphone = undefined;
    loop?.close();
    this.needs.voice.cancel();
    this.#release();
    this.#release = () => {};
  }
}
