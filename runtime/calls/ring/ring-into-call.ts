import { humanId } from '../../../common/ids.ts';
import type { CalledPerson, RingAlert } from '../../../common/records/call.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { LiveCall } from '../hub/live-call.ts';
import { withCalled } from '../log/record-changes.ts';
import { alertNow } from './ring-alerts.ts';
import { pushRing, type RungTarget, ringBody, ringMs, ringTag } from './ring-push.ts';
import { stayOut } from './stays-out.ts';

interface Wish {
  why?: string;
  alert?: RingAlert;
  /** The agent that asks; without one, the owner does. */
  agentId?: string;
}

const calledText = 'You are called into a call';

/** The devices of a colleague that can ring now, or why there are none. */
export async function ringableDevices(
  services: Services,
  memberId: string,
  { agentId: by = '', why = calledText, alert = 'sound' }: Wish = {},
): Promise<{ names: string[]; phones: RungTarget[] } | { why: string }> {
  const { pwa, pcs, devices: links } = services;
  // Their PCs ring by themselves, as soon as they hear of it.
  const theirs = pcs.linked().filter((pc) => pcs.memberAt(pc) === memberId && links.isOnline(pc.id));
  const targets = await pwa.push.ownTargets(memberId);
  const phones = targets.flatMap((target) => {
    const how = alertNow(services, { by, why, until: 0, alert }, { kind: 'phone', id: target.deviceId });
    return how ? [{ target, alert: how }] : [];
  });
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
  const { chats, people, calls, log, agents, settings, numbers } = services;
  const { why = calledText, alert = 'sound', agentId } = wish;
  const { conversationId, callId, people: inCall } = call.state;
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

  const until = services.clock.now() + ringMs;
  const caller = agentId === undefined ? undefined : (agents.get(agentId)?.name ?? 'An agent');
  const by = caller ?? (settings.get().profile.name || 'A colleague');
  const called: CalledPerson = {
    memberId,
    name,
    by,
    why,
    alert,
    until,
    devices: ringable.names,
    personId: `user:${numbers.userOf(memberId)?.n}`,
    ...(agentId !== undefined && { agentId }),
  };
  calls.log.write(callId, (record) => withCalled(record, called));
  calls.live.hub.needs.timers.set(() => stayOut(services, callId, memberId, { end: 'missed', until }), ringMs);

  const shown = {
    title: caller ? `${caller} calls you into a call` : `${by} calls`,
    body: caller ? ringBody({ why }) : why,
    tag: `${ringTag(callId)}:${memberId}`,
  };
  const push = () => pushRing(services, ringable.phones, { callId, conversationId, ...shown });
  await guardedAsync(log, 'colleague not rung', push, { callId });
  return { person: memberId, devices: ringable.names };
}
