import { errorText } from '../../../common/errors.ts';
import { bytesOfBase64 } from '../data/files/base64.ts';
import { callLater } from '../foundation/link/later-methods.ts';

// Offered only where `canCall('pwa.pushSubscribe')`.

interface Switched {
  ok: boolean;
  message: string;
}

const failed = (message: string): Switched => ({ ok: false, message });

export async function turnNotificationsOn(): Promise<Switched> {
  if (!isSecureContext) return failed('Notifications need HTTPS. Open the app through the HTTPS address.');
  if (!('serviceWorker' in navigator && 'PushManager' in globalThis && 'Notification' in globalThis)) {
    return failed(
      /iPhone|iPad/.test(navigator.userAgent)
        ? 'On iPhone, add the app to the Home Screen first, then turn notifications on there.'
        : 'This browser cannot show notifications.',
    );
  }
  if ((await Notification.requestPermission()) !== 'granted') {
    return failed('Notifications are blocked for this site in the browser settings.');
  }
  try {
    const registration = await navigator.serviceWorker.getRegistration();
    if (!registration) return failed('The app could not start its background worker.');
    const { ready, vapidPublicKey, reason } = await callLater('pwa.pushConfig');
    if (!ready || !vapidPublicKey) return failed(reason || 'The PC cannot send notifications right now.');
    const subscription = await subscribe(registration.pushManager, vapidPublicKey);
    await callLater('pwa.pushSubscribe', { subscription: subscription.toJSON() });
    return { ok: true, message: 'Notifications on' };
  } catch (error) {
    return failed(`Could not turn notifications on: ${errorText(error)}`);
  }
}

export async function turnNotificationsOff(): Promise<Switched> {
  try {
    const subscription = await (await navigator.serviceWorker?.getRegistration())?.pushManager.getSubscription();
    await callLater('pwa.pushUnsubscribe', subscription ? { endpoint: subscription.endpoint } : undefined);
    await subscription?.unsubscribe();
    return { ok: true, message: 'Notifications off' };
  } catch (error) {
    return failed(`Could not turn notifications off: ${errorText(error)}`);
  }
}

/** A subscription made with another PC's key would get nothing. */
async function subscribe(manager: PushManager, base64url: string): Promise<PushSubscription> {
  const key = bytesOfBase64(base64url.replaceAll('-', '+').replaceAll('_', '/'));
  const old = await manager.getSubscription();
  const oldKey = old?.options.applicationServerKey;
  if (old && (!oldKey || new Uint8Array(oldKey).join() === key.join())) return old;
  await old?.unsubscribe();
  return manager.subscribe({ userVisibleOnly: true, applicationServerKey: key });
}
