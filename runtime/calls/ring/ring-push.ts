import type { CallRing, RingAlert } from '../../../common/records/call.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { chatTarget } from '../../devices/push/push-payload.ts';
import { mustShowNotices } from '../../devices/push/subscription.ts';
import type { HeldTarget, PushTarget } from '../../devices/push/web-push.ts';
import type { Services } from '../../services.ts';
import type { RungDevice } from './ring-plan.ts';

export const ringMs = 45 * secondMs;

interface PushedRing {
  callId: string;
  conversationId: string;
  title: string;
  ring: CallRing;
}

type Needs = Pick<Services, 'pwa' | 'pcs'>;

/** Rings the phones and browsers where the app is closed, and gives their number. The rest hear of the ring by events. */
export async function pushRing(
  services: Needs,
  { callId, conversationId, title, ring }: PushedRing,
  alertOf: (deviceId?: string) => RingAlert | undefined,
): Promise<number> {
  const { push } = services.pwa;
  const targets = (await personsTargets(services)).map((target) => ({ target, alert: alertOf(target.deviceId) }));
  const { url } = chatTarget(conversationId);
  const payload = { kind: 'important', title, body: ringBody(ring), url, tag: ringTag(callId), id: callId };
  for (const alert of ['sound', 'display'] as const) {
    const rung = targets.filter((entry) => entry.alert === alert).map(({ target }) => target);
    const how = { conversationId, ring: true, alert, ...(alert === 'display' && { silent: true }) };
    if (rung.length > 0) await push.push(rung, { ...payload, ...how }, { urgent: true, ttl: ringMs / secondMs });
  }
  return targets.filter(({ alert }) => alert).length;
}

/** Takes the ring off the phones again, with a quiet notice where a push must show one. */
export async function clearRing(services: Needs, { callId, conversationId, title, ring }: PushedRing): Promise<void> {
  const tag = ringTag(callId);
  const { url } = chatTarget(conversationId);
  const targets = (await personsTargets(services)).filter(({ data }) => !mustShowNotices(data.endpoint));
  const payload = { clear: tag, tag, url, id: callId, title, body: ring.why, silent: true };
  await services.pwa.push.push(targets, payload);
}

export function ringTag(callId: string): string {
  return `call:${callId}`;
}

export function ringBody({ why }: Pick<CallRing, 'why'>): string {
  return `AI voice (machine-generated)\n${why}`;
}

/** How a chosen device rings; one that was not chosen does not. Browsers of no device ring when every phone does. */
export function chosenAlert(
  devices: readonly RungDevice[],
  everyPhone: boolean,
  usual: () => RingAlert | undefined,
): (deviceId?: string) => RingAlert | undefined {
  return (deviceId) => {
    if (deviceId === undefined) return everyPhone ? usual() : undefined;
    return devices.find(({ device }) => device === deviceId)?.alert;
  };
}

async function personsTargets({ pwa: { push }, pcs }: Needs): Promise<PushTarget[]> {
  const byNumber = new Map(pcs.store.list().map(({ n, id }) => [n, id]));
  const held = push.relayTargets().map((target: HeldTarget) => ({
    ...target,
    deviceId: target.device === undefined ? undefined : (byNumber.get(target.device) ?? `#${target.device}`),
  }));
  return [...(await push.ownTargets()), ...held];
}
