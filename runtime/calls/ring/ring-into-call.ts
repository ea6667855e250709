import { humanId } from '../../../common/ids.ts';
import type { CalledPerson, RingAlert } from '../../../common/records/call.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { LiveCall } from '../hub/live-call.ts';
import { withCalled, withoutCalled } from '../log/record-changes.ts';
import { alertNow } from './ring-alerts.ts';
import { pushRing, ringBody, ringMs, ringTag } from './ring-push.ts';

interface IntoCall {
  personId: string;
  why: string;
  alert?: RingAlert;
  /** The agent that asks; without one, the owner does. */
  agentId?: string;
}

/** Rings a colleague into a running call of a chat they are in. */
export async function ringIntoCall(
  services: Services,
  call: LiveCall,
  { personId, why, alert = 'sound', agentId }: IntoCall,
): Promise<{ person: string; devices: string[] } | { why: string }> {
  const { chats, people, pwa, pcs, devices: links, calls, log, agents, settings, numbers } = services;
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

  // Their PCs ring by themselves, as soon as they hear of it.
  const theirs = pcs.linked().filter((pc) => pcs.memberAt(pc) === memberId && links.isOnline(pc.id));
  const targets = await pwa.push.ownTargets(memberId);
  const wish = { by: agentId ?? '', why, until: 0, alert };
  const rung = targets.flatMap((target) => {
    const how = alertNow(services, wish, { kind: 'phone', id: target.deviceId });
    return how ? [{ target, alert: how }] : [];
  });
  const devices = [...theirs.map((pc) => pc.name), ...rung.map(({ target }) => target.deviceId ?? 'browser')];
  if (devices.length === 0)
    return { why: targets.length > 0 ? 'their devices are set to never ring' : 'none of their devices can be reached' };

  const until = services.clock.now() + ringMs;
  const caller = agentId === undefined ? undefined : (agents.get(agentId)?.name ?? 'An agent');
  const title = caller ? `${caller} calls you into a call` : 'You are called into a call';
  const called: CalledPerson = {
    memberId,
    name,
    why: caller ? why : title,
    alert,
    until,
    devices,
    by: caller ?? (settings.get().profile.name || 'A colleague'),
    personId: `user:${numbers.userOf(memberId)?.n}`,
    ...(agentId !== undefined && { agentId }),
  };
  calls.log.write(callId, (record) => withCalled(record, called));
  const end = () => calls.log.write(callId, (record) => withoutCalled(record, memberId, until));
  calls.live.hub.needs.timers.set(end, ringMs);

  const body = caller ? ringBody({ why }) : why;
  const shown = { title, body, tag: `${ringTag(callId)}:${memberId}` };
  const push = () => pushRing(services, rung, { callId, conversationId, ...shown });
  await guardedAsync(log, 'colleague not rung', push, { callId });
  return { person: memberId, devices };
}
