import { useEffect } from 'preact/hooks';
import type { LiveCallState } from '../../../../common/records/call.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useNow } from '../../controls/use-now.ts';
import { canCall } from '../../foundation/link/session.ts';
import { agentsIn, isAmongPeople } from '../labels/call-agents.ts';
import { titledDuration } from '../labels/call-phase.ts';
import { heldWork } from '../labels/call-stop.ts';
import { resumeCall, stopCallWork } from '../state/call-actions.ts';
import { callInChat, liveCallIn, liveCalls } from '../state/call-store.ts';

/** The chat's call, for whoever reads along and cannot speak in it. */
export function WatchedCall({ chatId }: { chatId: string }) {
  // No event tells those who were added to the chat during its call.
  useEffect(() => void liveCalls.reload(), [chatId]);
  const runs = liveCallIn(chatId)?.state === 'running';
  return runs ? <CallRow call={callInChat(chatId)} /> : null;
}

function CallRow({ call }: { call?: LiveCallState }) {
  const now = useNow(secondMs);
  const held = call && heldWork(call);
  const people = call?.people.filter(({ state }) => state === 'in') ?? [];
  const names = call ? listText([...people, ...agentsIn(call)].map(({ name }) => name)) : '';
  return (
    <section class="live-run" aria-label="Call in this chat">
      <span class="doing" title={names}>
        <span class="pulse" />
        <span class="ellipsis">
          <b>{call ? titledDuration('On call', call.startedAt, now) : 'On call'}</b>
          {(held ?? names) && ` · ${held ?? names}`}
        </span>
      </span>
      {call && !isAmongPeople(call) && <HoldButton callId={call.callId} held={held !== undefined} />}
    </section>
  );
}

function HoldButton({ callId, held }: { callId: string; held: boolean }) {
  const [busy, run] = useBusyAction();
  if (!canCall(held ? 'calls.resume' : 'calls.stop')) return null;
  const title = held ? 'Let the stopped work go on' : 'Silence the voice and stop what the agents in the call do';
  return (
    <Button
      variant="ghost"
      icon={held ? 'play' : 'stop-circle'}
      title={title}
      disabled={busy}
      onClick={() => run(() => (held ? resumeCall(callId) : stopCallWork(callId)))}
    >
      {held ? 'Continue' : 'Stop'}
    </Button>
  );
}
