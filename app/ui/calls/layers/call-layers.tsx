import './call-layers.css';
import { computed, effect } from '@preact/signals';
import type { ComponentChildren } from 'preact';
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import type { LiveCallState } from '../../../../common/records/call.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { together } from '../../controls/listen.ts';
import { StatusHost } from '../../controls/notices/status-host.tsx';
import { toastError } from '../../controls/notices/toasts.ts';
import { useNow } from '../../controls/use-now.ts';
import { chatsById, currentChatId } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { linesOf } from '../../data/lines/lines-store.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { nativePost, onNative } from '../../foundation/link/native/native-port.ts';
import { closeCover, missedCalls, shrinkCallPanel } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { talkingChat } from '../../voice/host/window-voice.ts';
import { isVoiceActive, liveConversation, voiceConversations } from '../../voice/talk/talk-state.ts';
import { phaseIn } from '../enter/phase-in.ts';
import { InCallView } from '../in-call/in-call-view.tsx';
import { callClock } from '../labels/call-phase.ts';
import { lastRunningCall, rungIn } from '../labels/call-record-texts.ts';
import { followRecentCalls, unseenMissedCount } from '../recent/recent-calls.ts';
import { watchCallShares } from '../share/watch-call-shares.ts';
import { callStateList, liveCalls, openCallView } from '../state/call-store.ts';
import { acceptCall } from './answer-ring.ts';
import { CallPill } from './call-pill.tsx';
import { IncomingCall } from './incoming-call.tsx';

/** The calls that have opened their view by themselves, once each. */
const opened = new Set<string>();

function shrink(): void {
  openCallView.value = undefined;
  shrinkCallPanel.value = undefined;
}

/** What a call shows above every screen: it rings, it is open, or its pill leads back to it. */
export function CallLayers() {
  const call = shownCall.value;
  const callId = call?.callId;
  useEffect(() => {
    followRecentCalls();
    const countMissed = unseenMissedCount.subscribe((count) => (missedCalls.value = count));
    return together(countMissed, watchCallShares(), takeAcceptedCalls());
  }, []);
  useLayoutEffect(() => {
    if (!callId || opened.has(callId)) return;
    opened.add(callId);
    openCallView.value = callId;
  }, [callId]);

  const isOpen = callId !== undefined && openCallView.value === callId;
  const pill = call ? !isOpen && <PillOf call={call} /> : leftChat.value && <PillOfChat chatId={leftChat.value} />;
  return compactLayout.value ? (
    <>
      {call && isOpen && <PhoneCall call={call} />}
      {pill && <div class="call-pill-row">{pill}</div>}
      <IncomingCall />
    </>
  ) : (
    <CallBar hasPanel={isOpen}>
      <IncomingCall />
      {call && isOpen && <Panel call={call} />}
      {pill}
    </CallBar>
  );
}

function CallBar({ hasPanel, children }: { hasPanel: boolean; children: ComponentChildren }) {
  const bar = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => (bar.current ? keepBesideView(bar.current, hasPanel) : undefined), [hasPanel]);
  return (
    <div class="call-bar" ref={bar}>
      {children}
    </div>
  );
}

function Panel({ call }: { call: LiveCallState }) {
  useLayoutEffect(() => {
    shrinkCallPanel.value = shrink;
    return () => void (shrinkCallPanel.value = undefined);
  }, []);
  return (
    <div class="call-panel">
      <InCallView state={call} layout="panel" onShrink={shrink} />
    </div>
  );
}

function PhoneCall({ call }: { call: LiveCallState }) {
  useEffect(() => {
    closeCover.value = shrink;
    return () => void (closeCover.value = undefined);
  }, []);
  return (
    <div class="phone-call">
      <InCallView state={call} layout="phone" onShrink={shrink} />
      <StatusHost />
    </div>
  );
}

function PillOf({ call }: { call: LiveCallState }) {
  return (
    <CallPill
      conversationId={call.conversationId}
      words={(now) => callClock(call, now)}
      stopped={call.stop !== undefined}
      rings={call.people.some(({ state }) => state === 'ringing')}
      onOpen={() => (openCallView.value = call.callId)}
    />
  );
}

function PillOfChat({ chatId }: { chatId: string }) {
  const chat = chatsById.get(chatId);
  const title = chat ? chatTitle(chat) : 'Call';
  const now = useNow(secondMs);
  const rings = rungIn(lastRunningCall(linesOf(chatId), now), now).length > 0;
  return <CallPill conversationId={chatId} words={() => title} rings={rings} onOpen={() => goTo.chat(chatId)} />;
}

/** Of the calls that this window's voice is in, the one whose view or pill it shows. */
const shownCall = computed(() => {
  const calls = callStateList.value.filter(
    ({ state, conversationId }) => state === 'running' && isVoiceActive(conversationId),
  );
  const inChat = (chatId?: string) => calls.find(({ conversationId }) => conversationId === chatId);
  const heard = voiceConversations.value.find(({ listening }) => listening)?.conversationId;
  return inChat(liveConversation.value) ?? inChat(heard) ?? calls[0];
});

/** Of a call that another PC holds, this one knows no state. Its chat has a card for it, and whoever left that the pill. */
const leftChat = computed(() => {
  const chatId = talkingChat.value;
  if (!chatId || shownCall.value || chatId === currentChatId.value) return undefined;
  return phaseIn(chatId) === 'connecting' ? undefined : chatId;
});

const ringListedMs = 15_000;

/** A call that was accepted on the phone's own call screen is taken as soon as this page knows that it rings. */
function takeAcceptedCalls(): () => void {
  let stopWaiting = () => {};

  function accepted(wanted: unknown): void {
    stopWaiting();
    const stop = effect(() => {
      const ring = liveCalls.items.value.find(({ callId }) => callId === wanted);
      if (!ring) return;
      queueMicrotask(() => stopWaiting());
      if (ring.state === 'ringing') queueMicrotask(() => void acceptCall(ring));
    });
    const timer = setTimeout(() => {
      stop();
      toastError('It does not ring any more, or the PC is out of reach.', 'Call not taken');
    }, ringListedMs);
    stopWaiting = together(stop, () => clearTimeout(timer));
  }

  return together(
    onNative('call.accepted', ({ callId }) => callId && accepted(callId)),
    onNative('port', () => void nativePost({ t: 'call.accepted' })),
    () => stopWaiting(),
  );
}

const panelPx = 372;
/** A narrower view lies under the panel instead. */
const leastViewPx = 480;

/**
 * Keeps what is shown of a call at the top right of the main view, under its notices, so that the side pane stays free,
 * and moves the view over for an open panel.
 */
function keepBesideView(bar: HTMLElement, hasPanel: boolean): () => void {
  const view = document.getElementById('main');
  if (!view) return () => {};
  const notices = view.querySelector('.status-place');
  const root = document.documentElement.style;
  const place = () => {
    const { right, width } = view.getBoundingClientRect();
    bar.style.right = `${innerWidth - right + 12}px`;
    if (notices) bar.style.setProperty('--top', `${notices.getBoundingClientRect().bottom}px`);
    const makesRoom = hasPanel && width - panelPx >= leastViewPx;
    if (makesRoom) root.setProperty('--call-room', `${panelPx}px`);
    else root.removeProperty('--call-room');
  };
  place();
  const observer = new ResizeObserver(place);
  observer.observe(view);
  if (notices) observer.observe(notices);
  return together(
    () => observer.disconnect(),
    () => void root.removeProperty('--call-room'),
  );
}
