// The free voice of this window, for whoever starts or ends it.

import { humanId } from '../../../../../common/ids.ts';
import { liveCalls } from '../../../calls/state/call-store.ts';
import { showToast, toastError } from '../../../controls/notices/toasts.ts';
import { agentMembers, isWithPerson } from '../../../data/chats/chat-members.ts';
import { chatsById, currentChatId } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { authorName, runsInChat } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall, session } from '../../../foundation/link/session.ts';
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
import { CallVoiceSessions } from './call-voice-sessions.ts';
import { hearSpeech, hearsForFree } from './hear-speech.ts';
import { openTalkMicrophone } from './talk-microphone.ts';
import { ConversationCancelled, callEnded } from './voice-talk.ts';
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
