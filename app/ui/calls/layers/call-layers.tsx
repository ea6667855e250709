import './call-layers.css';
import { computed } from '@preact/signals';
import type { ComponentChildren } from 'preact';
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import type { LiveCallState } from '../../../../common/records/call.ts';
import { together } from '../../controls/listen.ts';
import { StatusHost } from '../../controls/notices/status-host.tsx';
import { compactLayout } from '../../foundation/layout.ts';
import { closeCover, missedCalls } from '../../foundation/page-signals.ts';
import { isVoiceActive, liveConversation, voiceConversations } from '../../voice/talk/talk-state.ts';
import { endCallVoice } from '../enter/call-voice.ts';
import { InCallView } from '../in-call/in-call-view.tsx';
import { followRecentCalls, unseenMissedCount } from '../recent/recent-calls.ts';
import { watchCallShares } from '../share/watch-call-shares.ts';
import { callStateList, openCallView } from '../state/call-store.ts';
import { takeAcceptedCalls } from './accepted-on-phone.ts';
import { CallPill } from './call-pill.tsx';
import { IncomingCall } from './incoming-call.tsx';
import { keepBesideView } from './keep-beside-view.ts';

/** The calls that have opened their view by themselves, once each. */
const opened = new Set<string>();
const shrink = () => (openCallView.value = undefined);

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
  return compactLayout.value ? (
    <>
      {call && (isOpen ? <PhoneCall call={call} /> : <PillRow call={call} />)}
      <IncomingCall />
    </>
  ) : (
    <CallBar hasPanel={isOpen}>
      <IncomingCall />
      {call && (isOpen ? <Panel call={call} /> : <PillOf call={call} />)}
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
  return (
    <div class="call-panel">
      <InCallView state={call} layout="panel" onShrink={shrink} onHangUp={() => endCallVoice(call.conversationId)} />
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
      <InCallView state={call} layout="phone" onShrink={shrink} onHangUp={() => endCallVoice(call.conversationId)} />
      <StatusHost />
    </div>
  );
}

function PillRow({ call }: { call: LiveCallState }) {
  return (
    <div class="call-pill-row">
      <PillOf call={call} />
    </div>
  );
}

function PillOf({ call }: { call: LiveCallState }) {
  return <CallPill call={call} onOpen={() => (openCallView.value = call.callId)} />;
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
