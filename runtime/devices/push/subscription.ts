import { attempt } from '../../../common/attempt.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { asObject, asText } from '../../../common/json.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { fromBase64Url } from '../../../machine/encodings.ts';

const maxEndpointChars = 2000;
const publicKeyBytes = 65;
const authBytes = 16;

/** The push services of the browsers. Below the domains that begin with a dot, any host. */
const browserServices = [
  'fcm.googleapis.com',
  'updates.push.services.mozilla.com',
  'web.push.apple.com',
  '.push.apple.com',
  '.notify.windows.com',
];

/** As the browser gives it. Whoever knows the endpoint can send there. */
export interface PushSubscription {
  endpoint: string;
  /** In base64url. */
  keys: { p256dh: string; auth: string };
}

export function readPushSubscription(value: unknown): PushSubscription {
  const { endpoint, keys } = asObject(value);
  const { p256dh, auth } = asObject(keys);
  const url = tryParseUrl(asText(endpoint));
  const sizeOf = (text: unknown) => attempt(() => fromBase64Url(asText(text)).length);
  const isValid =
    url?.protocol === 'https:' &&
    asText(endpoint).length <= maxEndpointChars &&
    sizeOf(p256dh) === publicKeyBytes &&
    sizeOf(auth) === authBytes;
  if (!isValid) throwBadRequest('Invalid push subscription.');
  return { endpoint: url.href, keys: { p256dh: asText(p256dh), auth: asText(auth) } };
}

export function isBrowserPushService(endpoint: string): boolean {
  const url = tryParseUrl(endpoint);
  if (url?.protocol !== 'https:' || url.port || url.username || url.password) return false;
  return browserServices.some((known) =>
    known.startsWith('.') ? url.hostname.endsWith(known) && url.hostname !== known : url.hostname === known,
  );
}

/** Apple ends a subscription whose pushes show nothing. */
export function mustShowNotices(endpoint: string): boolean {
  return /(^|\.)push\.apple\.com$/.test(tryParseUrl(endpoint)?.hostname ?? '');
}
