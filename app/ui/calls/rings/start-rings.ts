import { effect } from '@preact/signals';
import type { ListedCall } from '../../../../common/records/call.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { together } from '../../controls/listen.ts';
import {
  addNoticeProvider,
  type NoticeAction,
  noticePriority,
  type StatusNotice,
} from '../../controls/notices/notices.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { limitedApp } from '../../foundation/platform.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { followMeshes } from '../../voice/talk/mesh/follow-meshes.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';
import { liveCalls } from '../state/call-store.ts';
import { followCallStates } from '../state/follow-calls.ts';
import { startRingTone, stopRingTone } from './ring-tone.ts';

const enterCalls = () => import('../enter/call-voice.ts');

/** Rings in this window when an agent calls, and tells of calls on other devices. Runs for the life of the page. */
export function startRings(): () => void {
  if (limitedApp) return () => {};
  followCallStates();
  return together(
    addNoticeProvider(() => callsElsewhere('running').map(noticeOf)),
    effect(soundRing),
    followMeshes(),
  );
}

/** Without a link nobody can take them, nor say whether they still ring. */
function callsElsewhere(wanted: ListedCall['state']): ListedCall[] {
  if (!rpc.isOpen) return [];
  return liveCalls.items.value.filter(
    ({ state, conversationId }) => state === wanted && !isVoiceActive(conversationId),
  );
}

function soundRing(): void {
  const rings = callsElsewhere('ringing');
  if (rings.some(({ alert = 'sound' }) => alert === 'sound')) startRingTone();
  else stopRingTone();
  // A press on "Accept" must find the code there: browsers let a page play sound only right after one.
  if (rings.length > 0) void enterCalls().catch(() => {});
}

function noticeOf({ callId, conversationId, others, device, last, move }: ListedCall): StatusNotice {
  const where = others ? `Call with ${device ?? 'someone'}` : `Call on ${device ?? 'another device'}`;
  const join: NoticeAction = {
    label: 'Join',
    primary: true,
    async run() {
      const { takeCall } = await enterCalls();
      showChat(conversationId);
      await takeCall(conversationId, callId, true);
    },
  };
  const moveHere: NoticeAction = {
    label: 'Move call here',
    run: async () => (await enterCalls()).moveCallHere(conversationId, callId),
  };
  return {
    id: `call-on:${callId}`,
    tone: 'info',
    priority: noticePriority.call,
    text: presentTexts([where, last && `${last.name}: ${cutText(last.text, 90)}`]).join(' · '),
    detail: last?.text,
    actions: move ? [join, moveHere] : [join],
  };
}

function showChat(chatId: string): void {
  if (currentChatId.peek() !== chatId) goTo.chat(chatId);
}
