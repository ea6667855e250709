import { callParticipants } from '../../../common/calls/call-participants.ts';
import { withCalled } from '../../../common/calls/record-changes.ts';
import { unsaidReasons } from '../../../common/calls/ring-reason.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { CalledPerson, CallRing, RingAlert } from '../../../common/records/call.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { PushTarget } from '../../devices/push/web-push.ts';
import type { Services } from '../../services.ts';
import { knownMemberName } from '../../visibility/member-names.ts';
import { isAmong } from '../hub/call-people.ts';
import type { LiveCall } from '../hub/live-call.ts';
import { callPersonOf } from '../log/call-person.ts';
import { alertNow } from './ring-alerts.ts';
import { clearRing, personsTargets, pushRing, type RungTarget, ringBody, ringMs, ringTag } from './ring-push.ts';
import { stayOut } from './stays-out.ts';

interface Wish {
  why?: string;
  alert?: RingAlert;
  /** The agent that asks; without one, a person does. */
  agentId?: string;
  /** The colleague who calls; without one, the owner does. */
  by?: string;
}

interface Ringable {
  names: string[];
  phones: RungTarget[];
}

/** The devices of a person that can ring now, or why there are none. */
async function ringableDevices(
  services: Services,
  memberId: string,
  { agentId: by = '', why = unsaidReasons.person, alert = 'sound' }: Wish = {},
): Promise<Ringable | { why: string }> {
  const { pcs, devices: links } = services;
  const isOwner = memberId === services.pcs.person();
  // Their PCs ring by themselves, as soon as they hear of it.
  const theirs = isOwner
    ? [pcs.nameOf() ?? 'PC']
    : pcs.of(memberId).flatMap((pc) => (links.isOnline(pc.id) ? (pcs.nameOf(pc.id) ?? pc.name) : []));
  const targets = await personsTargets(services, memberId);
  const phones = ringing(services, targets, { by, why, alert, person: memberId });
  const names = [...theirs, ...phones.map(({ target }) => target.deviceId ?? 'browser')];
  if (names.length > 0) return { names, phones };
  return { why: targets.length > 0 ? 'their devices are set to never ring' : 'none of their devices can be reached' };
}

/** Before a call for people alone: without any of them the caller would wait for nobody. */
export async function requireRingable(services: Services, people: readonly string[]): Promise<void> {
  const refused: string[] = [];
  for (const personId of people) {
    const ringable = await ringableDevices(services, personId);
    if (!('why' in ringable)) return;
    refused.push(notRungText(services, personId, ringable.why));
  }
  throw new OstrelError('unavailable', refused.join(' '));
}

export function notRungText({ people }: Pick<Services, 'people'>, personId: string, why: string): string {
  return `${people.nameOf(personId) ?? 'This person'} cannot be called now: ${why}.`;
}

/** Rings a person into a running call of a chat they are in. */
export async function ringIntoCall(
  services: Services,
  call: LiveCall,
  { personId: given, ...wish }: Wish & { personId: string },
): Promise<{ person: string; devices: string[] } | { why: string }> {
  const { chats, agents } = services;
  const { why = unsaidReasons.person, alert = 'sound', agentId } = wish;
  const { callId, conversationId, people: inCall } = call.state;
  const id = given.toLowerCase();
  const member = chats
    .members(conversationId)
    .find(({ kind, memberId }) => kind === 'human' && memberId.toLowerCase() === id);
  if (!member) return { why: "not a person in this call's chat – add them to the chat first" };
  const { memberId } = member;
  const isOwner = memberId === services.pcs.person();
  const name = knownMemberName(services, memberId) ?? (isOwner ? 'The owner' : 'A colleague');
  const personId = callPersonOf(services, memberId);
  const isIn = inCall.some((person) => person.id === memberId && person.state === 'in');
  if (isIn || isAmong(services.calls.log.participants(callId), { personId, name }))
    return { why: 'already in the call' };
  const ringable = await ringableDevices(services, memberId, wish);
  if ('why' in ringable) return ringable;
  const caller = agentId === undefined ? undefined : (agents.get(agentId)?.name ?? 'An agent');
  const by = wish.by ?? caller ?? knownMemberName(services, services.pcs.person()) ?? 'A colleague';
  const called = { memberId, name, by, why, alert, personId };
  await ringFor(services, call, { ...called, ...(agentId !== undefined && { agentId }) }, ringable);
  return { person: memberId, devices: ringable.names };
}

async function ringFor(
  services: Services,
  call: LiveCall,
  called: Omit<CalledPerson, 'until' | 'devices'>,
  { names, phones }: Ringable,
): Promise<void> {
  const { calls, clock, log } = services;
  const { conversationId, callId } = call.state;
  const { memberId, agentId, by, why } = called;
  const until = clock.now() + ringMs;
  calls.log.write(callId, (record) => withCalled(record, { ...called, until, devices: names }));
  const isAgent = agentId !== undefined;
  const shown = {
    title: isAgent ? `${by} calls you into a call` : `${by} calls`,
    body: isAgent ? ringBody({ why }) : why,
    tag: `${ringTag(callId)}:${memberId}`,
  };
  const pushed = { callId, conversationId, ...shown };
  const targets = phones.map(({ target }) => target);
  const { timers } = calls.live.hub.needs;
  const rowId = calls.log.openRow(callId)?.row.id ?? '';
  const clear = () => clearRing(services, targets, pushed);
  let isOver = false;
  /** They came or declined, the call has ended, or nobody answered. */
  const endWhenOver = () => {
    const { state, record } = calls.log.rows.byId(rowId) ?? {};
    const now = record?.called?.find((one) => one.memberId === memberId);
    const hasCome = record && isAmong(callParticipants(record), called);
    const rings = state === 'running' && now?.until === until && !now.end && !hasCome && clock.now() < until;
    if (isOver || rings) return;
    isOver = true;
    timers.clear(timer);
    stopFollowing();
    // The phones show the latest ring alone, which ends by itself.
    if (!now || now.until <= until) void guardedAsync(log, 'ring notices not cleared', clear, { callId });
  };
  const stopFollowing = services.bus.on('message.updated', ({ id }) => id === rowId && endWhenOver());
  const timer = timers.set(() => {
    stayOut(services, callId, memberId, { end: 'missed', until });
    endWhenOver();
  }, ringMs);
  await guardedAsync(log, 'colleague not rung', () => pushRing(services, phones, pushed), { callId });
}

/** Those that ring now. */
function ringing(services: Services, targets: readonly PushTarget[], wish: Omit<CallRing, 'until'>): RungTarget[] {
  return targets.flatMap((target) => {
    const alert = alertNow(services, { ...wish, until: 0 }, { kind: 'phone', id: target.deviceId });
    return alert ? [{ target, alert }] : [];
  });
}
