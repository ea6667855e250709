import { errorText } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { bytesOfBase64 } from '../data/files/base64.ts';
import { needsHttps } from '../foundation/link/needs-https.ts';
import { rpc } from '../foundation/link/rpc.ts';

/** Without the internet, Chromium neither subscribes nor gives up. */
const pushServiceMs = 20 * secondMs;

// Offered only where `canCall('pwa.pushSubscribe')`.

interface Switched {
  ok: boolean;
  message: string;
}

const failed = (message: string): Switched => ({ ok: false, message });

export async function turnNotificationsOn(): Promise<Switched> {
  if (!isSecureContext) return failed(needsHttps());
  if (!('serviceWorker' in navigator && 'PushManager' in globalThis && 'Notification' in globalThis)) {
    return failed(
      /iPhone|iPad/.test(navigator.userAgent)
        ? 'On iPhone, add the app to the Home Screen first, then turn notifications on there.'
        : 'This browser cannot show notifications.',
    );
  }
  const permission = await Notification.requestPermission();
  if (permission === 'denied') return failed('Notifications are blocked for this site in the browser settings.');
  // The person closed the browser's question, which comes again.
  if (permission !== 'granted')
    return failed('Turn them on in Settings › Devices, and allow them when the browser asks.');
  try {
    if (!(await navigator.serviceWorker.getRegistration()))
      return failed('The app could not start its background worker.');
    const { pushReady, vapidPublicKey, reason } = await rpc.call('pwa.pushConfig', {});
    if (!pushReady || !vapidPublicKey) return failed(reason || 'The PC cannot send notifications right now.');
    const subscription = await answered(subscribe(vapidPublicKey));
    await rpc.call('pwa.pushSubscribe', { subscription: subscription.toJSON() });
    return { ok: true, message: 'Notifications on' };
  } catch (error) {
    return failed(`Could not turn notifications on: ${errorText(error)}`);
  }
}

export async function turnNotificationsOff(): Promise<Switched> {
  try {
    const subscription = await (await navigator.serviceWorker?.getRegistration())?.pushManager.getSubscription();
    await rpc.call('pwa.pushUnsubscribe', { endpoint: subscription?.endpoint });
    if (subscription) await answered(subscription.unsubscribe());
    return { ok: true, message: 'Notifications off' };
  } catch (error) {
    return failed(`Could not turn notifications off: ${errorText(error)}`);
  }
}

async function answered<Result>(work: Promise<Result>): Promise<Result> {
  if (await waitAtMost(pushServiceMs, work)) return work;
  throw new Error('The browser’s push service does not answer.');
}

/** A subscription made with another PC's key would get nothing. */
async function subscribe(base64url: string): Promise<PushSubscription> {
  // On a first visit the worker may still be starting.
  const { pushManager: manager } = await navigator.serviceWorker.ready;
  const key = bytesOfBase64(base64url.replaceAll('-', '+').replaceAll('_', '/'));
  const old = await manager.getSubscription();
  const oldKey = old?.options.applicationServerKey;
  if (old && (!oldKey || new Uint8Array(oldKey).join() === key.join())) return old;
  await old?.unsubscribe();
  return manager.subscribe({ userVisibleOnly: true, applicationServerKey: key });
}
