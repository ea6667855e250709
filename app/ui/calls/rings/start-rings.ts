import { effect } from '@preact/signals';
import type { ListedCall } from '../../../../common/records/call.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import {
  addNoticeProvider,
  type NoticeAction,
  noticePriority,
  type StatusNotice,
} from '../../controls/notices/notices.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { limitedApp } from '../../foundation/platform.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { followMeshes } from '../../voice/talk/mesh/follow-meshes.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';
import { moveCallHere, takeCall } from '../enter/enter-call.ts';
import { leaveEndedCalls } from '../enter/leave-ended-calls.ts';
import { callElsewhere } from '../labels/call-members.ts';
import { ringsHere } from '../layers/answer-ring.ts';
import { offeredCalls } from '../state/call-store.ts';

/** Sounds an agent's ring, tells of calls on other devices, and joins the windows of those who talk in one. */
export function startRings(): void {
  if (limitedApp) return;
  addNoticeProvider(() => (canTake() ? callsElsewhere().map(noticeOf) : []));
  effect(soundRing);
  followMeshes();
  leaveEndedCalls();
}

/** Without a link nobody can say whether a call still rings or runs. */
function canTake(): boolean {
  return rpc.isOpen && canCall('calls.start');
}

function callsElsewhere(): ListedCall[] {
  return offeredCalls().filter(({ state, conversationId }) => state === 'running' && !isVoiceActive(conversationId));
}

function soundRing(): void {
  if (canTake() && ringsHere.value.some(({ alert = 'sound' }) => alert === 'sound')) startRingTone();
  else stopRingTone();
}

function noticeOf(call: ListedCall): StatusNotice {
  const { callId, conversationId, last, move } = call;
  const join: NoticeAction = {
    label: 'Join',
    primary: true,
    run() {
      if (currentChatId.peek() !== conversationId) goTo.chat(conversationId);
      return takeCall(conversationId, callId, true);
    },
  };
  const moveHere: NoticeAction = { label: 'Move call here', run: () => moveCallHere(conversationId, callId) };
  return {
    id: `call-on:${callId}`,
    tone: 'info',
    priority: noticePriority.call,
    text: presentTexts([callElsewhere(call), last && `${last.name}: ${cutText(last.text, 90)}`]).join(' · '),
    detail: last?.text,
    actions: move ? [join, moveHere] : [join],
  };
}

const sampleRate = 8000;
const cycleSeconds = 3;
const bursts = [
  [0, 0.4],
  [0.6, 1],
] as const;
const tones = [440, 480];
const loudness = 0.08;
/** Without it, each burst would begin and end with a click. */
const edgeSeconds = 0.03;

let ringing: AudioContext | undefined;

function startRingTone(): void {
  if (ringing || !('AudioContext' in globalThis)) return;
  const context = new AudioContext();
  ringing = context;
  const buffer = context.createBuffer(1, cycleSeconds * sampleRate, sampleRate);
  buffer.getChannelData(0).set(ringCycle());
  const sound = new AudioBufferSourceNode(context, { buffer, loop: true });
  sound.connect(context.destination);
  sound.start();
  // A page that nobody has pressed anything in yet stays silent.
  context.resume().catch(() => {});
}

function stopRingTone(): void {
  void ringing?.close();
  ringing = undefined;
}

function ringCycle(): Float32Array<ArrayBuffer> {
  return Float32Array.from({ length: cycleSeconds * sampleRate }, (_, at) => {
    const time = at / sampleRate;
    const edge = Math.max(...bursts.map(([from, to]) => Math.min(time - from, to - time)));
    const sound = tones.reduce((sum, hz) => sum + Math.sin(2 * Math.PI * hz * time), 0);
    return loudness * sound * Math.min(1, Math.max(0, edge / edgeSeconds));
  });
}
