import './in-call-view.css';
import { useEffect, useRef, useState } from 'preact/hooks';
import { aiVoiceLabel } from '../../../../common/calls/call-constants.ts';
import { isDirectChat } from '../../../../common/chats/direct-pair.ts';
import type { LiveCallAgent, LiveCallState } from '../../../../common/records/call.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { CountedText } from '../../controls/counted-text.tsx';
import { focusPlace } from '../../controls/focus-place.ts';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { editableFields } from '../../controls/listen.ts';
import { useNow } from '../../controls/use-now.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { settingsValue } from '../../data/settings.ts';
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
import { talkNotes } from '../enter/talk-notes.ts';
import { agentsIn, agentsKnocking, isAmongPeople, rosterLabel } from '../labels/call-agents.ts';
import { captionLines, peopleLine, phaseLabels, titledDuration } from '../labels/call-phase.ts';
import { continueWord, stopBanner } from '../labels/call-stop.ts';
import { nameOfCall } from '../labels/name-of-call.ts';
import { RoundButton } from '../round-button.tsx';
import { ShareStrip } from '../share/share-strip.tsx';
import { CallAvatar } from '../sheet/call-avatar.tsx';
import { MemberPicker } from '../sheet/member-picker.tsx';
import { ActionRow } from '../sheet/member-row.tsx';
import { callMemberRows } from '../sheet/member-rows.ts';
import { SheetFrame, type SheetProps } from '../sheet/sheet-frame.tsx';
import { inviteToCall, resumeCall, setAgentRole } from '../state/call-actions.ts';
import { CallRoster } from './call-roster.tsx';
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

function AddPeopleSheet({ state, ...sheet }: SheetProps & { state: LiveCallState }) {
  return (
    <SheetFrame {...sheet} title="Add to the call">
      {sheet.open && <People state={state} />}
    </SheetFrame>
  );
}

function People({ state }: { state: LiveCallState }) {
  const [wholeSystem, setWholeSystem] = useState(false);
  const { callId, conversationId } = state;
  const chat = chatsById.get(conversationId);
  const rows = callMemberRows(chat);
  const ringable = new Set(rows.filter(({ kind }) => kind === 'person').map(({ id }) => id));
  const isPrivate = chat !== undefined && isDirectChat(chat);

  function add(id: string, kind: 'agent' | 'person', tap: 'in' | 'invite'): void {
    if (tap === 'in') void setAgentRole(callId, id, 'in');
    else void inviteToCall(callId, kind === 'agent' ? { agents: [id] } : { people: [id] });
  }

  return (
    <>
      <MemberPicker chatRows={rows} wholeSystem={wholeSystem} onWholeSystem={isPrivate ? undefined : setWholeSystem}>
        {(row) => {
          const { label, tap } = rosterLabel(state, row, ringable);
          return (
            <ActionRow key={row.id} row={row} action={label} onClick={tap && (() => add(row.id, row.kind, tap))} />
          );
        }}
      </MemberPicker>
      {isPrivate && <small>This is a private 1:1 call. To add others, start a group call.</small>}
      {!isPrivate && wholeSystem && (
        <small>An agent you add also joins this chat. A person must be in the chat first.</small>
      )}
    </>
  );
}

/** What was said last, and what a stop word has put on hold. */
function Captions({ state }: { state: LiveCallState }) {
  const { calls, profile } = settingsValue.value ?? {};
  const banner = stopBanner(state, continueWord(calls?.resumeWords, profile?.language || undefined));
  const isRinging = state.people.some((person) => person.state === 'ringing');
  const { hint, silent } = talkNotes(state.conversationId, isRinging);
  const lines = captionLines(state.caption, banner ? 2 : 3);
  return (
    <div class="call-captions" aria-live="polite">
      {banner && (
        <div class="callout tone-error" role="alert">
          <span class="grow">{banner}</span>
          {canCall('calls.resume') && (
            <Button variant="primary" onClick={() => resumeCall(state.callId)}>
              Continue
            </Button>
          )}
        </div>
      )}
      {silent && (
        <small role="status">
          <CountedText text={silent} />
        </small>
      )}
      {lines.length > 0 && (
        <div class="said" aria-live="off">
          {lines.map(({ key, name, side, heard, unheard, partial }) => (
            <p key={key} class={classes(side, partial && 'partial')}>
              <b>{name}:</b> “{heard}
              {unheard && <i>{unheard}</i>}”
            </p>
          ))}
        </div>
      )}
      {hint && <small role="status">{hint}</small>}
    </div>
  );
}
