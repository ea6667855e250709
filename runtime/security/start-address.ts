// Another account of this PC can take the port while the runtime is off, and gets the keys of the browsers that ask
// there. So a browser does what lasts only with a key that it got with the address of this start. That key ends the former one.
//
// This leaves open: code of theirs that still runs in the browser, or stays there as a service worker; what agents do for whoever
// writes to them; the key of a phone that comes by https through a proxy on this PC; and the Audio Port's token, which lasts, and
// speaks as the person: it may not lie in the data folder, where agents read.
import { OstrelError } from '../../common/errors.ts';
import type { JsonObject } from '../../common/json.ts';
import type { CallerScope } from '../../common/rpc.ts';
import type { Services } from '../services.ts';
import { type CallRule, isPersonsAlone } from './agent-need.ts';
import { needOfWork, workCallOf } from './persons-work.ts';

const printedText =
  'Tamsel was started anew, and for this step it has to be sure that it is you. In this browser, open the whole address that it printed at this start; then the step goes on. If you no longer have the address, start Tamsel again: it prints a new one.';
const windowText = "For this step, Tamsel has to be sure that it is you. Do it in Tamsel's own window.";

/** Fails when the call would last and its browser's key may be a thief's. */
export function checkLastingCall(
  method: string,
  rule: CallRule,
  params: JsonObject,
  { scope, services }: { scope: CallerScope; services: Pick<Services, 'paths' | 'host' | 'db' | 'chats' | 'tasks'> },
): void {
  if (hasOldKey(scope) && doesLast(method, rule, params, services)) refuseOldKey(services, scope);
}

/** For what only the work itself knows to last. */
export function refuseOldKey({ host }: Pick<Services, 'host'>, scope: CallerScope | undefined): void {
  if (!hasOldKey(scope)) return;
  const details = host.ownWindow ? {} : { needsAddress: true };
  throw new OstrelError('forbidden', host.ownWindow ? windowText : printedText, { details });
}

export function hasOldKey(scope: CallerScope | undefined): boolean {
  return scope?.kind === 'owner' && scope.deviceId !== undefined && !scope.sinceStart;
}

function doesLast(
  method: string,
  { agent, lasts }: CallRule,
  params: JsonObject,
  services: Pick<Services, 'paths' | 'db' | 'chats' | 'tasks'>,
): boolean {
  if (typeof lasts === 'function') return lasts(params);
  return lasts ?? isPersonsAlone(needOfWork(services, workCallOf(services, method, params), agent));
}
