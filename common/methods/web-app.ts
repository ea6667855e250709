import { is } from '../fields/is.ts';
import { type Params, rejectParam } from '../fields/params.ts';
import type { JsonObject } from '../json.ts';
import { asObject, asText } from '../json.ts';
import type { PushConfig, WebAppState } from '../records/web-app.ts';
import { bindModes } from '../settings/choices.ts';
import { type Ok, reading, repeatable } from './method.ts';

const maxEndpointChars = 2000;
const maxSubscriptionChars = 4096;

const endpoint = is.field({ type: 'string' }, readEndpoint).orNull();

export const webAppMethods = {
  'pwa.state': reading<WebAppState>().takes('Where phones and browsers reach the company, and which do.'),
  'pwa.enable': repeatable<WebAppState>().takesOnly('Opens the web app to other devices, or only to this PC.', {
    enabled: is.boolean.unlisted(),
    bind: is.oneOf(bindModes).orNull(),
  }),
  'pwa.pushSubscribe': repeatable<Ok>().takesOnly('Keeps the push subscription of the calling browser.', {
    subscription: is.field<JsonObject, PushSubscriptionJSON>({}, readSubscription).unlisted(),
  }),
  'pwa.pushConfig': reading<PushConfig>().takesOnly('What the calling browser needs for notifications.', { endpoint }),
  'pwa.pushUnsubscribe': repeatable<Ok & { removed: number }>().takesOnly('Ends the push of the calling device.', {
    endpoint,
  }),
};

interface PushSubscriptionJSON {
  endpoint?: string;
  expirationTime?: number | null;
  keys?: Record<string, string>;
}

function readEndpoint(params: Params, key: string): string {
  const value = asText(params[key]);
  return isHttps(value) && value.length <= maxEndpointChars ? value : rejectParam(key, 'an https push endpoint');
}

function readSubscription(params: Params, key: string): JsonObject {
  const value = asObject(params[key]);
  if (!isHttps(value.endpoint)) rejectParam(key, 'a PushSubscription (JSON) with an https endpoint');
  return JSON.stringify(value).length <= maxSubscriptionChars ? value : rejectParam(key, 'at most 4 KB');
}

function isHttps(value: unknown): boolean {
  return asText(value).startsWith('https://');
}
