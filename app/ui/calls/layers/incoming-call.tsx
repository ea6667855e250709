import '../call-marks.css';
import './incoming-call.css';
import { createPortal } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { aiVoiceLabel } from '../../../../common/calls/call-constants.ts';
import type { ListedCall } from '../../../../common/records/call.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { classes } from '../../controls/classes.ts';
import { topDialog } from '../../controls/layers/layers.ts';
import { showInTopLayer } from '../../controls/layers/top-layer.ts';
import { useNow } from '../../controls/use-now.ts';
import { activeAgentList, peopleById } from '../../data/organisation.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { needsHttps } from '../../foundation/link/needs-https.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { dictationProblem } from '../../voice/takes/voice-problem.ts';
import { RoundButton } from '../round-button.tsx';
import { CallAvatar } from '../sheet/call-avatar.tsx';
import { acceptCall, answerByText, declineCall, ringsHere } from './answer-ring.ts';

/** Somebody rings. Of several, the first that was not answered here. */
export function IncomingCall() {
  const rings = ringsHere.value;
  if (rings.length === 0) return null;
  const dialog = topDialog.value?.element;
  const card = <Rings key={dialog} rings={rings} />;
  // All else is inert while a dialog is open.
  return dialog ? createPortal(card, dialog) : card;
}

function Rings({ rings }: { rings: readonly ListedCall[] }) {
  const now = useNow(secondMs);
  const card = useRef<HTMLElement>(null);
  useLayoutEffect(() => (card.current ? showInTopLayer(card.current) : undefined), []);
  // With a link the runtime ends it: the clock of a phone may be minutes ahead.
  const ring = rings.find(({ until = 0 }) => rpc.isOpen || until > now);
  if (!ring) return null;
  const { title, reason, others, opening, quiet } = incomingTexts(ring);
  const marks = presentTexts([ring.calledBy !== 'person' && aiVoiceLabel, quiet]).join(' · ');
  const { agentName: name = 'Agent' } = ring;
  // Of two that are called so, it shows neither's picture.
  const callers = ring.calledBy === 'person' ? [...peopleById.value.values()] : activeAgentList.value;
  const [caller, another] = callers.filter((one) => one.name === ring.agentName);

  return (
    <section
      ref={card}
      class={classes('incoming-call', compactLayout.value && 'full')}
      role="alertdialog"
      aria-label={title}
      data-answers
    >
      <div>
        <CallAvatar
          id={(!another && caller?.id) || name}
          name={name}
          size={compactLayout.value ? 96 : 48}
          class={quiet ? undefined : 'ringing'}
        />
        <div>
          <h2>{title}</h2>
          {reason && <p>{reason}</p>}
          {others && <small>{others}</small>}
          {opening && <small>{opening}</small>}
          {marks && <small>{marks}</small>}
          {!isSecureContext && <TakeItOverHttps />}
        </div>
      </div>
      <footer>
        {canCall('calls.decline') && (
          <RoundButton icon="phone-disconnect" caption="Decline" kind="end" onClick={() => declineCall(ring)} />
        )}
        {canCall('calls.decline') && (
          <RoundButton icon="chat-text" caption="Answer by text" onClick={() => answerByText(ring)} />
        )}
        {canCall('calls.start') && !dictationProblem() && (
          <RoundButton icon="phone" caption="Accept" kind="take" onClick={() => acceptCall(ring)} />
        )}
      </footer>
    </section>
  );
}

function TakeItOverHttps() {
  const url = session.value?.secureUrl;
  return (
    <p role="note">
      {url ? (
        <>
          <a href={url}>Open {url}</a> to talk: browsers allow the microphone only there.
        </>
      ) : (
        needsHttps('Talking')
      )}
    </p>
  );
}

function incomingTexts({ agentName = 'An agent', why, also = [], say, alert }: Partial<ListedCall>) {
  return {
    title: `${agentName} calls`,
    reason: why,
    others: also.length > 0 ? `With: ${also.join(', ')}` : undefined,
    opening: say && `${agentName} will start with: “${say}”`,
    quiet: alert === 'display' ? 'Display only – no sound' : undefined,
  };
}
