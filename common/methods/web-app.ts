import { is } from '../fields/is.ts';
import type { PushConfig, WebAppState } from '../records/web-app.ts';
import { method, type Ok } from './method.ts';

const endpoint = is.text(2000).orNull();

export const webAppMethods = {
  'pwa.state': method<WebAppState>().takes('Where phones and browsers reach the company, and which do.'),
  'pwa.enable': method<WebAppState>().takesOnly('Opens the web app to other devices, or only to this PC.', {
    enabled: is.boolean,
    bind: is.oneOf(['localhost', 'lan', 'tailscale']).orNull(),
  }),
  'pwa.pushSubscribe': method<Ok>().takesOnly('Keeps the push subscription of the calling browser.', {
    subscription: is.object<PushSubscriptionJSON>(),
  }),
  'pwa.pushConfig': method<PushConfig>().takesOnly('What the calling browser needs for notifications.', { endpoint }),
  'pwa.pushUnsubscribe': method<Ok & { removed: number }>().takesOnly('Ends the push of the calling device.', {
    endpoint,
  }),
};

interface PushSubscriptionJSON {
  endpoint?: string;
  expirationTime?: number | null;
  keys?: Record<string, string>;
}
