import { callMovedReason } from '../../../../common/calls/call-constants.ts';
import { errorText } from '../../../../common/errors.ts';
import { humanId } from '../../../../common/ids.ts';
import type { ListedCall } from '../../../../common/records/call.ts';
import { runOrNotify, showToast } from '../../controls/notices/toasts.ts';
import { archivedPartnerText } from '../../data/chats/archived-partner.ts';
import { endOfChat } from '../../data/chats/chat-ended.ts';
import { activeMembers, isWithPerson } from '../../data/chats/chat-members.ts';
import { type Chat, chatsById } from '../../data/chats/chat-store.ts';
import { sttDownloadProblem } from '../../data/speech-models.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { lostText } from '../../foundation/link/rpc-error.ts';
import { canCall } from '../../foundation/link/session.ts';
import { limitedApp } from '../../foundation/platform.ts';
import { captureErrorText } from '../../voice/devices/capture-error-text.ts';
import { stopShare } from '../../voice/snapshots/shared-view.ts';
import { unlockSpeech } from '../../voice/speech-out/speech-channel.ts';
import { VoiceOutlet } from '../../voice/speech-out/voice-outlet.ts';
import { dictationProblem } from '../../voice/takes/voice-problem.ts';
import {
  canTalk,
  hangUpVoiceConversation,
  hungUp,
  leaveDictation,
  startVoiceConversation,
  stopVoiceConversation,
} from '../../voice/talk/free/talk-window.ts';
import { CallMicrophone } from '../../voice/talk/live/call-microphone.ts';
import type { VoiceMeans } from '../../voice/talk/live/live-voice.ts';
import { LiveFailed, startRelayedVoice, startStraightVoice, stopLiveVoice } from '../../voice/talk/live/live-voice.ts';
import { pickVoice, reportVoiceMiss, type VoiceMiss } from '../../voice/talk/live/pick-voice.ts';
import {
  isVoiceActive,
  liveConversation,
  setMicrophoneMuted,
  voiceConversations,
  voiceMissLine,
} from '../../voice/talk/talk-state.ts';
import { liveCallIn } from '../state/call-store.ts';
import { isDemoCall } from '../state/demo-mark.ts';
import { enterOnce } from './enter-once.ts';

/** Where a call runs, or is to run. */
export interface CallPlace {
  conversationId: string;
  callId?: string;
}

export type Ring = Pick<ListedCall, 'callId' | 'conversationId' | 'calledBy'>;

/** This device has a microphone for calls, and its person may enter them. */
export function canEnterCalls(): boolean {
  return !limitedApp && canTalk() && canCall('calls.start');
}

export function chatCallable(chat: Chat): boolean {
  return mayTalkIn(chat) && (liveCallIn(chat.id) !== undefined || mayBeginCall(chat));
}

function mayTalkIn(chat: Chat): boolean {
  const { settings } = chat;
  const isOthers = settings.direct && !activeMembers(chat).some(({ memberId }) => memberId === humanId);
  return !settings.system && !isOthers && !endOfChat(chat) && canEnterCalls();
}

/**
 * A call that a member's PC begins stays there: its lines reach the company's agents, and no person hears of it. Only that
 * with one person alone is begun at the company's PC, which rings them.
 */
function mayBeginCall(chat: Chat): boolean {
  if (isWithPerson(chat)) return true;
  if (archivedPartnerText(chat)) return false;
  const others = activeMembers(chat).filter(({ memberId }) => memberId !== humanId);
  return !chat.ofCompany || (!chat.settings.room && others.every(({ kind }) => kind === 'agent'));
}

/**
 * Brings this window's voice into a chat's call, or into a new one. To be called in a press. What opens or moves the
 * call is `enter`, which runs once there is a microphone: no call begins in which nobody can speak.
 */
export async function startCallVoice(
  conversationId: string,
  callId?: string,
  enter: () => CallPlace | Promise<CallPlace> = () => ({ conversationId, callId }),
): Promise<void> {
  if (isDemoCall({ conversationId, callId })) return;
  await enterOnce(conversationId, callId, async () => {
    const means = await openMeans();
    const place = await orClose(means, async () => {
      if (!callId) await refuseDeaf(conversationId);
      return enter();
    });
    await speak(place, means);
  });
}

/** Agents that could not hear a word are not called. People hear each other all the same, and whoever is rung hears the agent. */
async function refuseDeaf(conversationId: string): Promise<void> {
  const chat = chatsById.peek(conversationId);
  if (chat && activeMembers(chat).some(({ kind, memberId }) => kind === 'human' && memberId !== humanId)) return;
  const pick = await pickVoice(conversationId).catch(() => undefined);
  if (pick?.kind === 'free' && pick.deaf) throw new Error(sttDownloadProblem() ?? pick.deaf);
}

/** Beside the person's other devices, where only one of them has a live voice. */
export async function joinCall(conversationId: string, callId: string): Promise<void> {
  if (isDemoCall({ conversationId, callId })) return;
  await enterOnce(conversationId, callId, async () => {
    const means = await openMeans();
    const call = await orClose(means, () => rpc.call('calls.start', { conversationId, callId, join: true }));
    if (!call.joined) return speak({ conversationId, callId }, means);
    closeMeans(means);
    await speakFree({ conversationId, callId });
  });
}

/** Takes a running call over from another device of the person. */
export async function moveCallHere(conversationId: string, callId: string): Promise<void> {
  const enter = async () => {
    await rpc.call('calls.start', { conversationId, callId, takeover: true });
    return { conversationId, callId };
  };
  await runOrNotify(() => startCallVoice(conversationId, callId, enter), 'Call not moved');
}

/** Answers a call that rings, or joins one. False when it failed, which the person was told. */
export async function takeCall(conversationId: string, callId: string, join = false): Promise<boolean> {
  const enter = async () => {
    await (join ? joinCall : startCallVoice)(conversationId, callId);
    return true;
  };
  return (await runOrNotify(enter, join ? 'Call not joined' : 'Call not taken')) === true;
}

export async function joinOrStartCall(conversationId: string, callId?: string): Promise<void> {
  if (callId) await takeCall(conversationId, callId, true);
  else await startCallVoice(conversationId);
}

/** The person's own press, on whichever button: what is asked or said then stands here. */
export function hangUp(conversationId: string): void {
  endCallVoice(conversationId);
}

/** Without a press, too: the chat is over, or all voices are to stop. The call itself ends with the last device in it. */
export function endCallVoice(conversationId: string): void {
  stopShare(conversationId);
  if (liveConversation.value === conversationId) stopLiveVoice();
  hangUpVoiceConversation(conversationId);
}

async function openMeans(): Promise<VoiceMeans> {
  const problem = limitedApp ? 'Voice calls are unavailable in this app.' : dictationProblem();
  if (problem) throw new Error(problem);
  unlockSpeech();
  leaveDictation();
  if (!isTalking()) setMicrophoneMuted(false);
  const outlet = new VoiceOutlet();
  void outlet.unlock();
  try {
    const microphone = await CallMicrophone.open();
    await hungUp;
    return { outlet, microphone };
  } catch (error) {
    outlet.close();
    throw new Error(captureErrorText(error));
  }
}

function closeMeans({ microphone, outlet }: VoiceMeans): void {
  microphone.close();
  outlet.close();
}

async function orClose<Result>(means: VoiceMeans, work: () => Result | Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    closeMeans(means);
    throw error;
  }
}

async function speak(place: CallPlace, means: VoiceMeans): Promise<void> {
  const { conversationId, callId } = place;
  voiceMissLine.value = undefined;
  const pick = await pickVoice(conversationId).catch(() => undefined);
  if (!pick || pick.kind === 'free') {
    closeMeans(means);
    // Whoever was rung learns it before they speak.
    if (pick?.deaf) showToast({ title: 'Agents cannot hear you', body: sttDownloadProblem() ?? pick.deaf });
    return speakFree(place, pick?.miss);
  }
  const { kind, engine } = pick;
  // Two voices would hear the one person.
  for (const { conversationId: talked } of voiceConversations.peek()) {
    // A call that ends once it has their last words must not be the one that begins.
    if (talked === conversationId) stopVoiceConversation(talked);
    else hangUpVoiceConversation(talked);
  }
  const start = kind === 'straight' ? startStraightVoice : startRelayedVoice;
  const ended = (id: string, reason?: string) => void speakOn({ conversationId, callId: id }, reason);
  try {
    await start(conversationId, { ...means, callId, ended });
  } catch (error) {
    const { callId: begun, joined } = error instanceof LiveFailed ? error : { callId, joined: false };
    const why = errorText(error) || 'the live voice did not connect';
    await speakFree({ conversationId, callId: begun }, joined ? undefined : { engine, why });
  }
}

/** A call that this window has opened must not run on without anybody in it. */
async function speakFree({ conversationId, callId: given }: CallPlace, miss?: VoiceMiss): Promise<void> {
  stopLiveVoice();
  let callId = given;
  // The runtime lets the free voice speak in a call that it meant for another one only when it hears of the miss.
  if (miss) {
    callId ??= (await rpc.call('calls.start', { conversationId })).callId;
    await reportVoiceMiss(conversationId, miss, callId);
  }
  const speaks = await startVoiceConversation(conversationId, callId).catch(() => false);
  if (!speaks && callId) leaveCall(callId);
}

function leaveCall(callId: string): void {
  rpc.call('calls.end', { callId }).catch(() => {});
}

function isTalking(): boolean {
  return liveConversation.peek() !== undefined || voiceConversations.peek().length > 0;
}

/** A live voice has ended by itself. */
async function speakOn(place: Required<CallPlace>, reason?: string): Promise<void> {
  if (reason === callMovedReason) return;
  const { conversationId, callId } = place;
  const { calls } = await rpc.call('calls.live').catch(() => ({ calls: undefined }));
  const goesOn = calls?.some((call) => call.callId === callId && call.state === 'running');
  if ((calls && !goesOn && reason !== lostText) || isVoiceActive(conversationId)) return;
  if (reason) showToast({ title: reason, tone: 'error' });
  if (!goesOn) return;
  // By now the person may be in another call.
  if (isTalking()) leaveCall(callId);
  else await enterOnce(conversationId, callId, () => speakFree(place));
}
