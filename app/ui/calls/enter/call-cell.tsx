import '../call-marks.css';
import './call-card.css';
import { createPortal } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { aiVoiceLabel } from '../../../../common/calls/call-constants.ts';
import { callNames, callParticipants } from '../../../../common/calls/call-participants.ts';
import { isSaid } from '../../../../common/chats/call-lines.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { ChatAvatar } from '../../controls/avatars/chat-avatar.tsx';
import { IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { type RunAction, useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { lazyView } from '../../controls/lazy.tsx';
import { useNow } from '../../controls/use-now.ts';
import { agentMembers } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { linesOf } from '../../data/lines/lines-store.ts';
import { authorName } from '../../data/organisation.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { pageNow } from '../../foundation/minute-clock.ts';
import { micLevelMeter, speakingScale, voiceOutputLevels, whoSpeaks } from '../../voice/talk/live/call-levels.ts';
import { isVoiceActive, liveConversation, microphoneMuted, setMicrophoneMuted } from '../../voice/talk/talk-state.ts';
import { type CallPhase, phaseLine, ringingLine } from '../labels/call-phase.ts';
import { answeredAt, lastLineOf, lastRunningCall, rungIn } from '../labels/call-record-texts.ts';
import { isCallRoom } from '../recent/call-chats.ts';
import { callInChat, callRequest, liveCallIn, liveCalls } from '../state/call-store.ts';
import { startCall } from '../state/start-call.ts';
import { chatCallable, hangUp, joinOrStartCall, takeCall } from './enter-call.ts';
import { phaseIn } from './phase-in.ts';
import { talkNotes } from './talk-notes.ts';

const LazyCallSheet = lazyView(async () => (await import('../sheet/call-sheet.tsx')).CallSheet);
const meterMs = 90;

/** The way from a chat's header into its call, and out of it. */
export function CallCell({ chat }: { chat: Chat }) {
  const [busy, run] = useBusyAction();
  const { button, popover } = usePopover('dialog');
  liveCalls.use();
  useCallRequest(chat, run);
  const call = liveCallIn(chat.id);
  const rings = call?.state === 'ringing';
  // Whatever became of the call: whoever speaks can end that.
  if (isVoiceActive(chat.id)) return <EndVoiceButton chat={chat} />;
  if (!chatCallable(chat)) return null;

  const isLive = call && (!rings || (call.until ?? 0) > pageNow());
  const opensSheet = !isLive && !isCallRoom(chat);
  const label = opensSheet ? 'Call' : isLive && rings ? 'Answer' : 'Join';
  const enter = async () => {
    if (isLive && rings) await takeCall(chat.id, call.callId, call.calledBy !== undefined);
    else await joinOrStartCall(chat.id, isLive ? call.callId : undefined);
  };
  return (
    <>
      <IconButton
        class="frame-header-button"
        icon="phone"
        iconSize={compactLayout.value ? 20 : 18}
        label={label}
        busy={busy}
        {...(opensSheet ? button : { onClick: () => run(enter, 'Call not started') })}
      />
      {popover.open && <LazyCallSheet {...popover} chat={chat} />}
    </>
  );
}

/** Whoever leads to a chat may ask that it be called. */
function useCallRequest(chat: Chat, run: RunAction): void {
  const isWanted = callRequest.value === chat.id;
  useEffect(() => {
    if (!isWanted) return;
    callRequest.value = undefined;
    if (chatCallable(chat) && !isVoiceActive(chat.id))
      void run(() => startCall({ conversationId: chat.id }), 'Call not started');
  }, [isWanted]);
}

function EndVoiceButton({ chat }: { chat: Chat }) {
  const [button, setButton] = useState<HTMLElement | null>(null);
  // The call's whole view takes over as soon as there is something to show in it.
  const column = !callInChat(chat.id) && button?.closest('.frame-header')?.parentElement?.querySelector('.chat-column');
  return (
    <span ref={setButton}>
      <IconButton
        class="frame-header-button toned tone-error"
        icon="phone-disconnect"
        iconSize={compactLayout.value ? 20 : 18}
        label="End voice"
        onClick={() => hangUp(chat.id)}
      />
      {column && <CallCard chat={chat} column={column} />}
    </span>
  );
}

interface CallCardProps {
  chat: Chat;
  column: Element;
}

/** What this window says and hears in a chat's call, while nothing else shows the call. */
function CallCard({ chat, column }: CallCardProps) {
  const now = useNow(secondMs);
  const call = lastRunningCall(linesOf(chat.id), now);
  const agentId = call?.ring?.by ?? call?.agents?.[0];
  const name = agentId ? authorName(agentId) : chatTitle(chat);
  const phase = phaseIn(chat.id);
  const muted = microphoneMuted.value;
  const line = lastLineOf(call?.lines.findLast(isSaid));
  const people = call && new Set(callParticipants(call).map(({ person, participant }) => person ?? participant));
  const amongPeople = agentMembers(chat).length === 0;
  const rung = rungIn(call, now);
  const { hint, silent } = talkNotes(chat.id, rung.length > 0);
  const status = presentTexts([
    silent,
    muted && 'Microphone off',
    (amongPeople && phase !== 'lost' && ringingLine(rung)) ||
      phaseLine(phase, call && answeredAt(call), now, amongPeople),
    call && people && people.size > 1 && callNames(call),
  ]);
  return createPortal(
    <section class="call-card" aria-label={`Call with ${name}`}>
      <header>
        <Face chat={chat} agentId={agentId} phase={phase} />
        <div>
          <b class="ellipsis">{name}</b>
          <small class="ellipsis">{status.join(' · ')}</small>
        </div>
        <IconButton
          icon="microphone"
          label={muted ? 'Unmute' : 'Mute'}
          pressed={muted}
          onClick={() => setMicrophoneMuted(!muted)}
        />
        <IconButton class="end" icon="phone-disconnect" label="Hang up" onClick={() => hangUp(chat.id)} />
      </header>
      {hint ? (
        <p role="status">{hint}</p>
      ) : (
        line && (
          <p>
            <b>{line.name}:</b> {line.text}
          </p>
        )
      )}
      {!amongPeople && <small>{aiVoiceLabel}</small>}
    </section>,
    column,
  );
}

function Face({ chat, agentId, phase }: { chat: Chat; agentId?: string; phase: CallPhase }) {
  const face = useRef<HTMLSpanElement>(null);
  const isMetered = liveConversation.value === chat.id && phase !== 'lost';
  useEffect(() => {
    if (!isMetered) return;
    const timer = setInterval(() => {
      const [person, agent] = [micLevelMeter.read(), voiceOutputLevels.read()];
      face.current?.classList.toggle('speaking', whoSpeaks(person, agent) !== undefined);
      face.current?.style.setProperty('--voice', String(speakingScale(Math.max(person, agent))));
    }, meterMs);
    return () => clearInterval(timer);
  }, [isMetered]);
  const mark = phase === 'connecting' ? 'ringing' : !isMetered && phase === 'speaking' && 'speaking';
  return (
    <span ref={face} class={classes('face', mark)}>
      {agentId ? <AgentAvatar agentId={agentId} size={36} /> : <ChatAvatar chat={chat} size={36} />}
    </span>
  );
}
