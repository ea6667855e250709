import type { CallRing, RingAlert } from '../../../common/records/call.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { chatTarget } from '../../devices/push/push-payload.ts';
import { mustShowNotices } from '../../devices/push/subscription.ts';
import type { HeldTarget, PushTarget } from '../../devices/push/web-push.ts';
import type { Services } from '../../services.ts';

export const ringMs = 45 * secondMs;

interface PushedRing {
  callId: string;
  conversationId: string;
  title: string;
  body: string;
  tag: string;
}

export interface RungTarget {
  target: PushTarget;
  alert: RingAlert;
}

/** Rings phones and browsers where the app is closed. The rest hear of the ring by events. */
export async function pushRing(
  { pwa }: Pick<Services, 'pwa'>,
  rung: readonly RungTarget[],
  { callId, conversationId, ...shown }: PushedRing,
): Promise<void> {
  const { url } = chatTarget(conversationId);
  const payload = { kind: 'important', ...shown, url, id: callId, conversationId, ring: true };
  for (const alert of ['sound', 'display'] as const) {
    const targets = rung.filter((one) => one.alert === alert).map(({ target }) => target);
    const how = { alert, ...(alert === 'display' && { silent: true }) };
    if (targets.length > 0)
      await pwa.push.push(targets, { ...payload, ...how }, { urgent: true, ttl: ringMs / secondMs });
  }
}

/** Takes the ring off the phones again, with a quiet notice where a push must show one. */
export async function clearRing(
  { pwa }: Pick<Services, 'pwa'>,
  rung: readonly PushTarget[],
  { callId, conversationId, ...shown }: PushedRing,
): Promise<void> {
  const { url } = chatTarget(conversationId);
  const targets = rung.filter(({ data }) => !mustShowNotices(data.endpoint));
  if (targets.length > 0) await pwa.push.push(targets, { clear: shown.tag, url, id: callId, ...shown, silent: true });
}

export function ringTag(callId: string): string {
  return `call:${callId}`;
}

export function ringBody({ why }: Pick<CallRing, 'why'>): string {
  return `AI voice (machine-generated)\n${why}`;
}

/** The person's phones and browsers. */
export async function personsTargets(
  { pwa: { push }, pcs }: Pick<Services, 'pwa' | 'pcs'>,
  person: string,
): Promise<PushTarget[]> {
  const byNumber = new Map(pcs.store.list().map(({ n, id }) => [n, id]));
  const held = push.relayTargets(person).map((target: HeldTarget) => ({
    ...target,
    deviceId: target.device === undefined ? undefined : (byNumber.get(target.device) ?? `#${target.device}`),
  }));
  return [...(await push.ownTargets(person)), ...held];
}
