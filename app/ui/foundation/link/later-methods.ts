// What the page will ask of parts that the runtime does not have yet. A method moves to `common/methods` with its part.

import type { Method } from '../../../../common/methods/methods.ts';
import { rpc } from './rpc.ts';

interface LaterMethods {
  'pwa.pushConfig'(): { ready: boolean; vapidPublicKey?: string; reason?: string };
  'pwa.pushSubscribe'(params: { subscription: PushSubscriptionJSON }): unknown;
  'pwa.pushUnsubscribe'(params?: { endpoint: string }): unknown;
}

export type LaterMethod = keyof LaterMethods;

export function callLater<Name extends LaterMethod>(method: Name, ...[params]: Parameters<LaterMethods[Name]>) {
  return rpc.call(method as Method, params as never) as Promise<unknown> as Promise<ReturnType<LaterMethods[Name]>>;
}
