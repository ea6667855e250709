import { sentOf } from '../../../common/fields/fields.ts';
import { rejectUnknownParams } from '../../../common/fields/params.ts';
import { requireLiveCaller } from '../callers/require-live-caller.ts';
import type { Handler } from '../registrar.ts';

// Each is also a colleague's own variant, which no schema has checked.

export const subscribeToPush: Handler<'pwa.pushSubscribe'> = (params, context) => {
  requireLiveCaller(context);
  rejectUnknownParams(sentOf(params), ['subscription']);
  context.services.pwa.subscribe(context.scope, params.subscription);
  return { ok: true };
};

export const pushConfig: Handler<'pwa.pushConfig'> = (params, context) => {
  requireLiveCaller(context);
  rejectUnknownParams(sentOf(params), ['endpoint']);
  return context.services.pwa.pushConfig(context.scope, params.endpoint ?? undefined);
};

export const unsubscribeFromPush: Handler<'pwa.pushUnsubscribe'> = (params, context) => {
  requireLiveCaller(context);
  rejectUnknownParams(sentOf(params), ['endpoint']);
  return { ok: true, removed: context.services.pwa.unsubscribe(context.scope, params.endpoint ?? undefined) };
};
