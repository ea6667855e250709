import { withCallEnd } from '../../../common/calls/record-changes.ts';
import { isAlone } from '../../../common/calls/record-devices.ts';
import type { CalledPerson } from '../../../common/records/call.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

const words = { declined: 'declined the call', missed: 'did not answer' };

/** Whom this PC rings for, and who has not come yet. With `until`, only by the ring that ends then. */
function stillCalled({ calls }: Services, callId: string, memberId: string, until?: number): CalledPerson | undefined {
  const { state, record } = calls.log.openRow(callId) ?? {};
  if (state !== 'running') return undefined;
  return record?.called?.find(
    (one) => one.memberId === memberId && !one.end && (until === undefined || one.until === until),
  );
}

/** The colleague does not come: whoever called reads so, and is not left alone in a call that was for them. */
export function stayOut(
  services: Services,
  callId: string,
  memberId: string,
  { end, until }: { end: 'declined' | 'missed'; until?: number },
): void {
  const { calls, chats, clock, log } = services;
  const called = stillCalled(services, callId, memberId, until);
  if (!called) return;
  const record = calls.log.write(callId, (now) => withCallEnd(now, memberId, end, clock.now()));
  const call = calls.live.hub.get(callId);
  if (!record || !call) return;
  // A line of the chat and not of the call, which may be over.
  const text = `${called.name} ${words[end]}.`;
  const tell = () => chats.status(call.state.conversationId, { type: 'note', text });
  guarded(log, 'who stays out of a call not told', tell, { callId });
  if (isAlone(record) && call.state.agents.every(({ role }) => role === 'out')) calls.log.end(callId);
}
