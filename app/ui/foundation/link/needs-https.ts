import type { Method } from '../../../../common/methods/methods.ts';
import { session } from './session.ts';

/** Names the HTTPS address where there is one, and else how to get it. */
export function needsHttps(what = 'This'): string {
  const { secureUrl, kind } = session.value ?? {};
  const asked = kind === 'person' ? 'ask the owner for such an address' : 'see Settings › Devices';
  return `${what} needs HTTPS: ${secureUrl ? `open ${secureUrl}` : asked}.`;
}

/** Whether only the plain line keeps the person from it. */
export function opensOverHttps(method: Method): boolean {
  return session.value?.insecure.includes(method) ?? false;
}
