// The free voice of this window, for whoever starts or ends it.

import { type CallDevice, windowAddress } from '../../../../../common/calls/call-ids.ts';
import { errorText } from '../../../../../common/errors.ts';
import { humanId } from '../../../../../common/ids.ts';
import type { Message } from '../../../../../common/records/message.ts';
import { roomEchoMs } from '../../../../../common/sound/hush-times.ts';
import type { OnSamples } from '../../../../../common/sound/open-capture.ts';
import { audioLimits } from '../../../../../common/sound/pcm.ts';
import { leaveCallIn, liveCalls } from '../../../calls/state/call-store.ts';
import { showToast, toastError } from '../../../controls/notices/toasts.ts';
import { agentMembers, isWithPerson } from '../../../data/chats/chat-members.ts';
import { chatsById, currentChatId } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { authorName, runsInChat } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall, session } from '../../../foundation/link/session.ts';
import { notePerson } from '../../../foundation/person-here.ts';
import { limitedApp } from '../../../foundation/platform.ts';
import { captureErrorText } from '../../devices/capture-error-text.ts';
import { cancelDictation, stopDictation } from '../../dictation/dictation.ts';
import { shownFrames } from '../../snapshots/frames.ts';
import { openRecordingInput, type RecordingInput } from '../../sound/recording-input.ts';
import { cannotSpeak, speechChannel, speechQueue, unlockSpeech } from '../../speech-out/speech-channel.ts';
import { dictationProblem } from '../../takes/voice-problem.ts';
import { loadTurnModels } from '../../turn/turn-models.ts';
import { dictatingChat, startingDictation } from '../../voice-state.ts';
import { openChosenMicrophone } from '../chosen-microphone.ts';
import {
  heardWindows,
  microphoneMuted,
  personSpeaks,
  type VoiceConversation,
  voiceConversations,
} from '../talk-state.ts';
import { AnswerWait } from './answer-wait.ts';
import { hearSpeech, hearsForFree } from './hear-speech.ts';
import { MicLoop } from './mic-loop.ts';
import { ConversationCancelled, callEnded, VoiceTalk } from './voice-talk.ts';
import { whileTalking } from './while-talking.ts';

let voice: WindowVoice | undefined;
/** Until then, a call that begins in the same chat would be taken for the one that ends. */
export let hungUp: Promise<unknown> = Promise.resolve();

const nowDictated = 'What you dictate is not for the call, so it ended.';
const form = { sampleRate: audioLimits.sampleRate, blockMs: 32 };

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
    voice ??= new WindowVoice();
    await voice.start(chatId, callId);
    return true;
  } catch (error) {
    if (!(error instanceof ConversationCancelled)) toastError(error, 'Conversation could not start');
    return false;
  }
}

/** What was dictated so far goes into its composer. */
export function leaveDictation(): void {
  if (dictatingChat.peek()) void stopDictation();
  else if (startingDictation.peek()) cancelDictation();
}

/** False when nobody talks with the chat. */
export function addToVoiceConversation(chatId: string, text: string): boolean {
  return voice?.add(chatId, text) ?? false;
}

/** The microphone serves this chat again, if it is one that the person talks with. */
export async function resumeListening(chatId: string): Promise<void> {
  const talk = voiceConversations.peek().find(({ conversationId }) => conversationId === chatId);
  if (!talk || talk.listening) return;
  await voice?.start(chatId).catch((error) => toastError(error));
}

/** Goes on with the microphone that the person has chosen now. */
export function changeTalkMicrophone(): void {
  voice?.changeMicrophone();
}

/** Somebody else in the chat's call speaks, or nobody does any more. */
export function othersSpeakOverTalk(chatId: string, on: boolean): void {
  voice?.othersSpeak(chatId, on);
}

/** The person ends it, in the middle of a sentence perhaps, or does what ends it: then `why` tells them so. */
export function hangUpVoiceConversation(chatId: string, why?: string): void {
  hungUp = Promise.all([hungUp, voice?.hangUp(chatId, why)]);
  void leaveCallIn(chatId, hungUp);
}

/** Without a chat, the one that listens. */
export function stopVoiceConversation(chatId?: string): void {
  voice?.stop(chatId);
}

/** All that this window says and hears by the free voice: one microphone, for as long as any conversation runs. */
class WindowVoice {
  readonly #speech = speechChannel();
  readonly #wait = new AnswerWait(Date.now, (turn) => void rpc.call('calls.turn', turn).catch(() => {}));
  readonly #talk: VoiceTalk;
  #loop?: MicLoop;
  #microphone?: TalkMicrophone;
  #opening?: Promise<void>;
  #release = () => {};
  /** A start that sees it change was cancelled. */
  #stops = 0;

  constructor() {
    this.#talk = new VoiceTalk({
      rpc,
      voice: {
        ...this.#speech,
        speak: (...line) => {
          this.#wait.spoken();
          this.#speech.speak(...line);
        },
      },
      changed: (conversations, why) => {
        if (conversations.length === 0) this.#close();
        show(conversations, why);
      },
      sent: (line) => this.#wait.sent(line),
      isOwn: ({ authorId }) => authorId === (session.peek()?.person?.id ?? humanId),
      nameOf: authorName,
      titleOf,
      hasAgents,
      isHeard,
      toRead,
      isAtWork: (chatId) => runsInChat(chatId).length > 0,
      shown: shownFrames,
    });
    const see = (line: Message) => this.#wait.seen(line);
    rpc.on('message.created', see);
    rpc.on('message.updated', see);
    rpc.on('voice.pull', ({ state }) => {
      if (state === 'done') cannotSpeak.value = false;
    });
    // What is dictated is not for the chats that are talked with.
    startingDictation.subscribe((key) => key && this.hangUpAll(nowDictated));
    currentChatId.subscribe((chatId) => chatId && void resumeListening(chatId));
    microphoneMuted.subscribe((muted) => muted && this.#loop?.mute());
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
      if (isFirst) this.#speech.warm();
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
  async hangUp(chatId: string, why?: string): Promise<void> {
    this.#stops++;
    if (this.#talk.isSpokenTo(chatId)) this.#loop?.finish();
    const over = this.#talk.hangUp(chatId, why);
    if (!this.#talk.isActive) this.#close();
    await over;
  }

  hangUpAll(why: string): void {
    const chatIds = voiceConversations.peek().map(({ conversationId }) => conversationId);
    for (const chatId of chatIds) hangUpVoiceConversation(chatId, chatId === chatIds.at(-1) ? why : undefined);
    // The microphone may still be opening for the first one.
    this.stopAll();
  }

  /** Nothing more can be sent. */
  stopAll(why?: string): void {
    this.#stops++;
    this.#talk.stopAll(why);
    this.#close();
  }

  async #open(): Promise<void> {
    const problem = dictationProblem();
    if (problem) throw new Error(problem);
    let opened: TalkMicrophone | undefined;
    let hearsVoice = false;
    const fail = (error: unknown) => {
      if (this.#loop === loop) this.stopAll(errorText(error) || 'The utterance could not be sent.');
    };
    const loop = new MicLoop(
      {
        isMuted: () => microphoneMuted.peek() || this.#talk.isUnheard,
        isCutOff: () => !rpc.isOpen,
        hear: (recording) => hearSpeech(recording, this.#talk.listensTo),
        hearsForFree,
        turnModels: loadTurnModels,
        open: async (onSamples) => {
          opened = await openTalkMicrophone(onSamples, fail);
          if (this.#loop === loop) this.#microphone = opened;
          return opened;
        },
        isDeaf: () => {
          // The echo of a system voice may be cancelled or not: that shows when it pauses.
          const mayHearVoice = speechQueue.echoes() && (hearsVoice || !speechQueue.pauses());
          const hearsItself = !opened?.cancelsEcho || mayHearVoice;
          return hearsItself && speechQueue.speaking(roomEchoMs);
        },
        // Nobody tells exactly when a system voice is over.
        isReading: (agoMs) => this.#talk.isReading || speechQueue.speaking(speechQueue.echoes() ? roomEchoMs : agoMs),
        hush: (on) => speechQueue.pause(on),
        hearsApp: () => (hearsVoice ||= speechQueue.echoes()),
        now: Date.now,
      },
      {
        speaking: (on) => {
          notePerson();
          this.#talk.speaking(on);
          personSpeaks.value = on;
        },
        interrupts: () => this.#talk.interrupt(),
        said: (utterance) => {
          this.#wait.spoke(utterance.endedAt);
          utterance.heard.then(
            ({ by }) => this.#wait.heard(by),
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
    this.#release = whileTalking({
      gone: (why) => this.stopAll(why),
      left: (why) => this.hangUpAll(why),
    });
  }

  #close(): void {
    const loop = this.#loop;
    this.#loop = this.#opening = this.#microphone = undefined;
    loop?.close();
    this.#speech.cancel();
    this.#release();
    this.#release = () => {};
  }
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
function toRead({ callId, holder }: { callId?: string; holder?: CallDevice }): 'written' | 'spoken' | 'nothing' {
  const call = liveCalls.items.peek().find((one) => one.callId === callId);
  if (!call?.liveVoice || call.holder === holder) return 'written';
  return call.holder && heardWindows.peek().has(windowAddress(call.holder)) ? 'nothing' : 'spoken';
}

function titleOf(chatId: string): string {
  const chat = chatsById.peek(chatId);
  return chat ? chatTitle(chat) : '';
}

interface TalkMicrophone extends RecordingInput {
  /** The browser takes out what it plays itself. */
  readonly cancelsEcho: boolean;
  /** Goes on with the one that the person has chosen now. */
  change(): void;
}

/** The microphone chosen for calls, and the next one when it is gone. */
async function openTalkMicrophone(onSamples: OnSamples, onLost: (error: unknown) => void): Promise<TalkMicrophone> {
  let track: MediaStreamTrack | undefined;
  const open = async (samples: OnSamples) => {
    const microphone = await openChosenMicrophone(samples, form).catch((error) => {
      throw new Error(captureErrorText(error), { cause: error });
    });
    track = microphone.stream.getAudioTracks()[0];
    return microphone;
  };
  const input = await openRecordingInput(onSamples, open, onLost, { withPhoneAudio: false });
  return {
    close: () => input.close(),
    get cancelsEcho() {
      return track?.getSettings().echoCancellation === true;
    },
    // The chosen one takes the place of one that has ended.
    change: () => void track?.dispatchEvent(new Event('ended')),
  };
}
