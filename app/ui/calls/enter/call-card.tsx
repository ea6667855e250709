import '../call-marks.css';
import './call-card.css';
import { createPortal } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { aiVoiceLabel } from '../../../../common/calls/call-constants.ts';
import { callNames, callParticipants } from '../../../../common/calls/call-participants.ts';
import { isSaid } from '../../../../common/chats/call-lines.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { ChatAvatar } from '../../controls/avatars/chat-avatar.tsx';
import { IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { useNow } from '../../controls/use-now.ts';
import { agentMembers } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { linesOf } from '../../data/lines/lines-store.ts';
import { authorName } from '../../data/organisation.ts';
import { micLevelMeter, speakingScale, voiceOutputLevels, whoSpeaks } from '../../voice/talk/live/call-levels.ts';
import { liveConversation, microphoneMuted, setMicrophoneMuted } from '../../voice/talk/talk-state.ts';
import { type CallPhase, phaseLine, ringingLine } from '../labels/call-phase.ts';
import { answeredAt, lastLineOf, lastRunningCall } from '../labels/call-record.ts';
import { phaseIn } from './phase-in.ts';
import { talkNotes } from './talk-notes.ts';

const meterMs = 90;

interface CallCardProps {
  chat: Chat;
  column: Element;
  onHangUp(): void;
}

/** What this window says and hears in a chat's call, while nothing else shows the call. */
export function CallCard({ chat, column, onHangUp }: CallCardProps) {
  const now = useNow(secondMs);
  const call = lastRunningCall(linesOf(chat.id), now);
  const agentId = call?.ring?.by ?? call?.agents?.[0];
  const name = agentId ? authorName(agentId) : chatTitle(chat);
  const phase = phaseIn(chat.id);
  const muted = microphoneMuted.value;
  const line = lastLineOf(call?.lines.findLast(isSaid));
  const people = call && new Set(callParticipants(call).map(({ person, participant }) => person ?? participant));
  const amongPeople = agentMembers(chat).length === 0;
  const rung = call?.called?.flatMap(({ name: called, end, until }) => (end || until <= now ? [] : called)) ?? [];
  const { hint, silent } = talkNotes(chat.id);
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
        <IconButton class="end" icon="phone-disconnect" label="Hang up" onClick={onHangUp} />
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
