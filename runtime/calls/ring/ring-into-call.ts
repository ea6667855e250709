import { withCalled } from '../../../common/calls/record-changes.ts';
import { humanId } from '../../../common/ids.ts';
import type { CalledPerson, CallRing, RingAlert } from '../../../common/records/call.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { PushTarget } from '../../devices/push/web-push.ts';
import type { Services } from '../../services.ts';
import { knownMemberName } from '../../visibility/member-names.ts';
import type { LiveCall } from '../hub/live-call.ts';
import { callPersonId } from '../log/person-id.ts';
import { alertNow } from './ring-alerts.ts';
import { personsTargets, pushRing, type RungTarget, ringBody, ringMs, ringTag } from './ring-push.ts';
import { stayOut } from './stays-out.ts';

interface Wish {
  why?: string;
  alert?: RingAlert;
  /** The agent that asks; without one, the owner does. */
  agentId?: string;
}

interface Ringable {
  names: string[];
  phones: RungTarget[];
}

const calledText = 'You are called into a call';

/** The devices of a colleague that can ring now, or why there are none. */
export async function ringableDevices(
  services: Services,
  memberId: string,
  { agentId: by = '', why = calledText, alert = 'sound' }: Wish = {},
): Promise<Ringable | { why: string }> {
  const { pwa, pcs, devices: links } = services;
  // Their PCs ring by themselves, as soon as they hear of it.
  const theirs = pcs.linked().filter((pc) => pcs.memberAt(pc) === memberId && links.isOnline(pc.id));
  const targets = await pwa.push.ownTargets(memberId);
  const phones = ringing(services, targets, { by, why, alert });
  const names = [...theirs.map((pc) => pc.name), ...phones.map(({ target }) => target.deviceId ?? 'browser')];
  if (names.length > 0) return { names, phones };
  return { why: targets.length > 0 ? 'their devices are set to never ring' : 'none of their devices can be reached' };
}

/** Rings a colleague into a running call of a chat they are in. */
export async function ringIntoCall(
  services: Services,
  call: LiveCall,
  { personId, ...wish }: Wish & { personId: string },
): Promise<{ person: string; devices: string[] } | { why: string }> {
  const { chats, people, agents, settings, numbers } = services;
  const { why = calledText, alert = 'sound', agentId } = wish;
  const { conversationId, people: inCall } = call.state;
  const id = personId.toLowerCase();
  const isColleague = ({ kind, memberId }: { kind: string; memberId: string }) =>
    kind === 'human' && memberId !== humanId && memberId.toLowerCase() === id;
  const member = chats.members(conversationId).find((one) => one.leftAt === undefined && isColleague(one));
  if (!member) return { why: "not a person in this call's chat – add them to the chat first" };
  const { memberId } = member;
  const name = people.nameOf(memberId) ?? 'A colleague';
  const isSame = (person: { id: string; name: string }) => person.id === memberId || person.name === name;
  if (inCall.some((person) => isSame(person) && person.state === 'in')) return { why: 'already in the call' };
  const ringable = await ringableDevices(services, memberId, wish);
  if ('why' in ringable) return ringable;
  const caller = agentId === undefined ? undefined : (agents.get(agentId)?.name ?? 'An agent');
  const by = caller ?? (settings.get().profile.name || 'A colleague');
  const called = { memberId, name, by, why, alert, personId: `user:${numbers.userOf(memberId)?.n}` };
  await ringFor(services, call, { ...called, ...(agentId !== undefined && { agentId }) }, ringable);
  return { person: memberId, devices: ringable.names };
}

/** A colleague calls the owner, all of whose PCs ring by themselves. */
export async function ringOwnerInto(services: Services, call: LiveCall, by: string): Promise<void> {
  const wish = { by: '', why: calledText, alert: 'sound' } as const;
  const devices = {
    names: [services.pcs.self()?.name ?? 'PC'],
    phones: ringing(services, await personsTargets(services), wish),
  };
  const name = knownMemberName(services, humanId) ?? 'The owner';
  await ringFor(services, call, { ...wish, by, name, memberId: humanId, personId: callPersonId(services) }, devices);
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
  calls.live.hub.needs.timers.set(() => stayOut(services, callId, memberId, { end: 'missed', until }), ringMs);
  const isAgent = agentId !== undefined;
  const shown = {
    title: isAgent ? `${by} calls you into a call` : `${by} calls`,
    body: isAgent ? ringBody({ why }) : why,
    tag: `${ringTag(callId)}:${memberId}`,
  };
  const push = () => pushRing(services, phones, { callId, conversationId, ...shown });
  await guardedAsync(log, 'colleague not rung', push, { callId });
}

/** Those that ring now. */
function ringing(services: Services, targets: readonly PushTarget[], wish: Omit<CallRing, 'until'>): RungTarget[] {
  return targets.flatMap((target) => {
    const alert = alertNow(services, { ...wish, until: 0 }, { kind: 'phone', id: target.deviceId });
    return alert ? [{ target, alert }] : [];
  });
}
