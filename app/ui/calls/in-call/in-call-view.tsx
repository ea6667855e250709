import './in-call-view.css';
import { useEffect, useRef } from 'preact/hooks';
import { aiVoiceLabel } from '../../../../common/calls/call-constants.ts';
import type { LiveCallAgent, LiveCallState } from '../../../../common/records/call.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { focusPlace } from '../../controls/focus-place.ts';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { editableFields } from '../../controls/listen.ts';
import { useNow } from '../../controls/use-now.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { canCall } from '../../foundation/link/session.ts';
import { microphoneMuted, setMicrophoneMuted, voiceMissLine } from '../../voice/talk/talk-state.ts';
import { AudioLine } from '../audio/audio-line.tsx';
import {
  audioRoutes,
  nextAudioRoute,
  requestAudioRoutes,
  setAudioRoute,
  soundButtonText,
  soundCaption,
} from '../audio/audio-routes.ts';
import { hangUp } from '../enter/enter-call.ts';
import { phaseIn } from '../enter/phase-in.ts';
import { agentsIn, agentsKnocking, isAmongPeople } from '../labels/call-agents.ts';
import { peopleLine, phaseLabels, titledDuration } from '../labels/call-phase.ts';
import { nameOfCall } from '../labels/name-of-call.ts';
import { RoundButton } from '../round-button.tsx';
import { ShareStrip } from '../share/share-strip.tsx';
import { CallAvatar } from '../sheet/call-avatar.tsx';
import { setAgentRole } from '../state/call-actions.ts';
import { AddPeopleSheet } from './add-people-sheet.tsx';
import { CallRoster } from './call-roster.tsx';
import { Captions } from './captions.tsx';
import { EngineBadge } from './engine-badge.tsx';
import { FloorPanel } from './floor-panel.tsx';

interface InCallViewProps {
  state: LiveCallState;
  layout: 'phone' | 'panel';
  onShrink?(): void;
}

/** The running call: who is in it, what was said last, and all that the person can do about it. */
export function InCallView({ state, layout, onShrink }: InCallViewProps) {
  const now = useNow(secondMs);
  const people = usePopover('dialog');
  const view = useRef<HTMLElement>(null);
  useEffect(() => void requestAudioRoutes(), []);
  // What the person pressed to get here is gone.
  useEffect(() => {
    if (view.current && !document.activeElement?.matches(editableFields)) focusPlace(view.current);
  }, []);
  const { callId, conversationId, voice, stop, startedAt } = state;
  const chat = chatsById.get(conversationId);
  const title = nameOfCall(
    chat,
    agentsIn(state).map(({ agentId }) => agentId),
  );
  const amongPeople = isAmongPeople(state);
  const isQuiet = voice?.mode === 'quiet';
  const size = layout === 'phone' ? 'normal' : 'small';
  const miss = voiceMissLine.value;
  const hasMissed = miss?.conversationId === conversationId && voice?.transport !== 'webrtc';
  return (
    <section
      ref={view}
      class={classes('in-call', layout, stop && 'stopped', isQuiet && 'quiet')}
      aria-label={`Call in ${title}`}
    >
      <header>
        {onShrink && <IconButton icon="arrows-in-simple" size={size} label="Shrink the call" onClick={onShrink} />}
        <h2>
          <span class="ellipsis">{title}</span>
          <time>{titledDuration('', startedAt, now)}</time>
        </h2>
        {!amongPeople && <EngineBadge chatId={conversationId} voice={voice} elapsedMs={now - startedAt} />}
        {canCall('calls.invite') && (
          <IconButton icon="user-plus" size={size} label="Add to the call" {...people.button} />
        )}
        <AddPeopleSheet state={state} {...people.popover} />
      </header>
      {amongPeople ? (
        <small role="status">{peopleLine(state)}</small>
      ) : (
        <small>
          {aiVoiceLabel}
          {isQuiet ? ' · the voice listens quietly' : ` · ${phaseLabels[phaseIn(conversationId)]}`}
        </small>
      )}
      {hasMissed && <small role="status">{miss.line}</small>}
      <div class="in-call-body">
        <ShareStrip chatId={conversationId} />
        <CallRoster state={state} compact={layout === 'panel'} />
        {agentsKnocking(state).map((agent) => (
          <KnockRow key={agent.agentId} callId={callId} agent={agent} />
        ))}
        <FloorPanel state={state} />
        <Captions state={state} />
      </div>
      <CallControls chatId={conversationId} />
    </section>
  );
}

function CallControls({ chatId }: { chatId: string }) {
  const muted = microphoneMuted.value;
  const known = audioRoutes.value;
  const next = nextAudioRoute(known);
  const isLoud = known?.current === 'speaker';
  return (
    <footer>
      <RoundButton
        icon="microphone"
        caption={muted ? 'Unmute' : 'Mute'}
        aria-pressed={muted}
        onClick={() => setMicrophoneMuted(!muted)}
      />
      {next && (
        <RoundButton
          icon={isLoud ? 'speaker-high' : 'phone'}
          caption={soundCaption(known)}
          title={soundButtonText(known)}
          aria-pressed={isLoud}
          onClick={() => setAudioRoute(next)}
        />
      )}
      <AudioLine compact chatId={chatId} />
      <RoundButton
        icon="phone-disconnect"
        caption="End"
        kind="end"
        aria-label="End call"
        onClick={() => hangUp(chatId)}
      />
    </footer>
  );
}

/** An agent that asks to be let in. */
function KnockRow({ callId, agent: { agentId, name, why } }: { callId: string; agent: LiveCallAgent }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for fields.
    <div class="call-knock" role="group" aria-label={`${name} wants to join`} data-answers>
      <CallAvatar id={agentId} name={name} size={28} />
      <p>
        <b>{name}</b> wants to join{why && ` – “${why}”`}
      </p>
      {canCall('calls.role') && (
        <span class="line">
          <Button onClick={() => setAgentRole(callId, agentId, 'in')}>Let in</Button>
          <Button variant="ghost" onClick={() => setAgentRole(callId, agentId, 'out')}>
            Not now
          </Button>
        </span>
      )}
    </div>
  );
}
