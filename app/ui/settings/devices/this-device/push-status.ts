import { rpc } from '../../../foundation/link/rpc.ts';

export type PushStatus = 'on' | 'off' | 'blocked' | 'unsupported' | 'insecure';

/** Whether notices reach this browser. */
export async function readPushStatus(): Promise<PushStatus> {
  if (!isSecureContext) return 'insecure';
  if (!('serviceWorker' in navigator && 'PushManager' in globalThis && 'Notification' in globalThis))
    return 'unsupported';
  if (Notification.permission === 'denied') return 'blocked';
  const registration = await navigator.serviceWorker.getRegistration();
  const subscription = await registration?.pushManager.getSubscription();
  if (!subscription) return 'off';
  // The browser keeps a subscription that the PC may have dropped.
  const { subscribed } = await rpc.call('pwa.pushConfig', { endpoint: subscription.endpoint });
  return subscribed ? 'on' : 'off';
}
