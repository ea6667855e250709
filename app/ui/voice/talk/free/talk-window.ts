// The free voice of this window, for whoever starts or ends it.

import { errorText } from '../../../../../common/errors.ts';
import { humanId } from '../../../../../common/ids.ts';
import type { Message } from '../../../../../common/records/message.ts';
import { liveCalls } from '../../../calls/state/call-store.ts';
import { showToast, toastError } from '../../../controls/notices/toasts.ts';
import { agentMembers, isWithPerson } from '../../../data/chats/chat-members.ts';
import { chatsById, currentChatId } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { authorName, runsInChat } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall, session } from '../../../foundation/link/session.ts';
import { notePerson } from '../../../foundation/person-here.ts';
import { limitedApp } from '../../../foundation/platform.ts';
import { cancelDictation, endDictation } from '../../dictation/dictation.ts';
import { shownFrames } from '../../snapshots/frames.ts';
import { cannotSpeak, speechChannel, speechQueue, unlockSpeech } from '../../speech-out/speech-channel.ts';
import { dictationProblem } from '../../takes/voice-problem.ts';
import { loadTurnModels } from '../../turn/turn-models.ts';
import { dictatingChat, startingDictation } from '../../voice-state.ts';
import {
  heardWindows,
  microphoneMuted,
  personSpeaks,
  type VoiceConversation,
  voiceConversations,
} from '../talk-state.ts';
import { AnswerWait } from './answer-wait.ts';
import { hearSpeech, hearsForFree } from './hear-speech.ts';
import { MicLoop, type MicLoopNeeds } from './mic-loop.ts';
import { openTalkMicrophone, type TalkMicrophone } from './talk-microphone.ts';
import { ConversationCancelled, callEnded, type TalkNeeds, VoiceTalk } from './voice-talk.ts';
import { whileTalking } from './while-talking.ts';

let host: CallVoiceSessions | undefined;
/** Until then, a call that begins in the same chat would be taken for the one that ends. */
export let hungUp: Promise<unknown> = Promise.resolve();

export function canTalk(): boolean {
  const methods = ['voice.transcribe', 'messages.send', 'files.upload', 'chats.get'] as const;
  return methods.every(canCall) && !dictationProblem();
}

/** To be called in a press. True when the conversation runs; else the person was told why not. */
export async function startVoiceConversation(chatId: string, callId?: string): Promise<boolean> {
  if (limitedApp) return false;
  unlockSpeech();
  leaveDictation();
  if (voiceConversations.peek().length === 0) cannotSpeak.value = false;
  try {
    host ??= makeHost();
    await host.start(chatId, callId);
    return true;
  } catch (error) {
    if (!(error instanceof ConversationCancelled)) toastError(error, 'Conversation could not start');
    return false;
  }
}

/** What was dictated so far goes into its composer. */
export function leaveDictation(): void {
  if (dictatingChat.peek()) endDictation();
  else if (startingDictation.peek()) cancelDictation();
}

/** False when nobody talks with the chat. */
export function addToVoiceConversation(chatId: string, text: string): boolean {
  return host?.add(chatId, text) ?? false;
}

/** The microphone serves this chat again, if it is one that the person talks with. */
export async function resumeListening(chatId: string): Promise<void> {
  const talk = voiceConversations.peek().find(({ conversationId }) => conversationId === chatId);
  if (!talk || talk.listening) return;
  await host?.start(chatId).catch((error) => toastError(error));
}

/** Goes on with the microphone that the person has chosen now. */
export function changeTalkMicrophone(): void {
  host?.changeMicrophone();
}

/** Somebody else in the chat's call speaks, or nobody does any more. */
export function othersSpeakOverTalk(chatId: string, on: boolean): void {
  host?.othersSpeak(chatId, on);
}

/** The person ends it, in the middle of a sentence perhaps. */
export function hangUpVoiceConversation(chatId: string): void {
  hungUp = Promise.all([hungUp, host?.hangUp(chatId)]);
}

/** Without a chat, the one that listens. */
export function stopVoiceConversation(chatId?: string): void {
  host?.stop(chatId);
}

function makeHost(): CallVoiceSessions {
  rpc.on('voice.pull', ({ state }) => {
    if (state === 'done') cannotSpeak.value = false;
  });
  const sessions = new CallVoiceSessions({
    rpc,
    voice: speechChannel(),
    output: speechQueue,
    microphone: {
      problem: dictationProblem,
      open: openTalkMicrophone,
      isMuted: () => microphoneMuted.peek(),
      isCutOff: () => !rpc.isOpen,
      hear: hearSpeech,
      hearsForFree,
      turnModels: loadTurnModels,
    },
    whileOpen: whileTalking,
    changed: show,
    speaks: (on) => (personSpeaks.value = on),
    isOwn: ({ authorId }) => authorId === (session.peek()?.person?.id ?? humanId),
    nameOf: authorName,
    titleOf,
    hasAgents,
    isHeard,
    toRead,
    isAtWork: (chatId) => runsInChat(chatId).length > 0,
    shown: shownFrames,
  });
  // What is dictated is not for the chats that are talked with.
  startingDictation.subscribe((key) => key && sessions.stopAll());
  currentChatId.subscribe((chatId) => chatId && void resumeListening(chatId));
  return sessions;
}

function show(conversations: VoiceConversation[], why?: string): void {
  const before = voiceConversations.peek();
  voiceConversations.value = conversations;
  if (!why) return;
  const gone = before.filter(({ conversationId: id }) => !conversations.some((talk) => talk.conversationId === id));
  // The other one has hung up, which is no failure.
  if (why === callEnded && gone.every(({ conversationId: id }) => isWithPerson(chatsById.peek(id)))) {
    showToast({ title: 'The call has ended' });
    return;
  }
  const [only] = gone.length === 1 && conversations.length > 0 ? gone : [];
  const title = only ? `Conversation in ${titleOf(only.conversationId)} ended` : 'Conversation ended';
  // Whoever looks elsewhere reads it when they are back.
  showToast({ title, body: why, tone: 'error' }, document.hidden ? 0 : 10_000);
}

/** Of a call that is not listed yet, it is only known for whom it is. */
function isHeard({ chatId, callId }: { chatId: string; callId?: string }): boolean {
  const call = liveCalls.items.peek().find((one) => one.callId === callId);
  return call ? !call.unheard : hasAgents(chatId);
}

function hasAgents(chatId: string): boolean {
  const chat = chatsById.peek(chatId);
  return chat !== undefined && agentMembers(chat).length > 0;
}

/** A live voice speaks on the device that holds the call, and other people's windows hear it from there. */
function toRead({ callId, holder }: { callId?: string; holder?: string }): 'written' | 'spoken' | 'nothing' {
  const call = liveCalls.items.peek().find((one) => one.callId === callId);
  if (!call?.liveVoice || call.holder === holder) return 'written';
  return heardWindows.peek().has(call.holder ?? '') ? 'nothing' : 'spoken';
}

function titleOf(chatId: string): string {
  const chat = chatsById.peek(chatId);
  return chat ? chatTitle(chat) : '';
}

/** Where nobody takes the app's voice out of the sound, its echo is over by then. */
const echoMs = 450;

interface SessionNeeds extends Omit<TalkNeeds, 'voice'> {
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
class CallVoiceSessions {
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
