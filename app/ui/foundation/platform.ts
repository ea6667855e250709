// What kind of client this is. Other modules read these values and never probe the platform themselves.
import { attempt } from '../../../common/attempt.ts';
import { desktopApi, hostedShell, phoneHostPort } from './hosts.ts';
import { osNameOf } from './os-name.ts';

export const clientKind = desktopApi ? 'desktop' : 'pwa';
/** The desktop app's window, on the PC that runs the runtime. */
export const isPcWindow = clientKind === 'desktop';
/** The page runs on the runtime's own PC: a sign-in that returns to that PC can be finished in this browser. */
export const isOnPc =
  isPcWindow || (!phoneHostPort && /^(localhost|127\.[\d.]+|\[::1\])$/.test(globalThis.location?.hostname));
/** The iPhone's app offers no calls, no feedback and no live recording. */
export const limitedApp = hostedShell !== undefined;
/** Over plain http a secret would cross the network in the clear. */
export const secretsAllowed = isPcWindow || globalThis.isSecureContext === true;

export const osName = osNameOf(
  desktopApi?.platform || globalThis.navigator?.userAgentData?.platform || globalThis.navigator?.platform || '',
);
export const modKeyPrefix = osName === 'mac' ? '⌘' : 'Ctrl+';

/** Web and mail addresses only; anything else is ignored. */
export function openOutside(address: string): void {
  if (!/^(?:https?:\/\/|mailto:)/i.test(address)) return;
  if (!desktopApi) {
    window.open(address, '_blank', 'noopener,noreferrer');
    return;
  }
  Promise.resolve()
    .then(() => desktopApi?.openExternal(address))
    .catch((error) => console.warn('[ostrel] the link could not be opened', error));
}

export function hapticTick(): void {
  if (attempt(() => phoneHostPort?.postMessage('{"t":"haptic"}') ?? phoneHostPort)) return;
  // Browsers refuse, and complain, before the first tap.
  if (navigator.userActivation?.hasBeenActive) attempt(() => navigator.vibrate(8));
}
