// What kind of client this is. Other modules read these values and never probe the platform themselves.
import { signal } from '@preact/signals';
import { attempt } from '../../../common/attempt.ts';
import { osNameOf } from './os-name.ts';

export interface BrokerState {
  state: 'unavailable' | 'checking' | 'missing' | 'asking' | 'waiting' | 'installed' | 'other-user';
  why?: 'later' | 'declined' | 'unanswered' | 'failed';
  /** An older one runs, and the set-up is an update. */
  older?: boolean;
}

/** The Windows service that carries an agent's input to the lock screen. */
export interface DesktopBroker {
  state(): Promise<BrokerState>;
  setUp(): Promise<BrokerState>;
  onState(listener: (state: BrokerState) => void): () => void;
}

/** What the desktop window gives its page. */
interface DesktopBridge {
  connect(): unknown;
  /** Can be taken once. The connector calls back with the runtime's port, or with an error. */
  claimConnector(): (done: (port: unknown, error?: unknown) => void) => void;
  platform?: string;
  openExternal(address: string): Promise<unknown>;
  /** The chooser gives nothing when it is cancelled. */
  files?: { pickFolder?(purpose: string): Promise<string | null | undefined> };
  /** Lets the page open the microphone or the camera. */
  armMedia?(kinds: ('audio' | 'video')[]): Promise<unknown>;
  /** A picture of the window, as a data address. */
  capture?: { window(): Promise<string> };
  /** The shortcut of the feedback key, which works in the window's browser tabs too. */
  onFeedbackKey?(listener: (phase: 'down' | 'up') => void): () => void;
  broker?: DesktopBroker;
  bubbleState?(): Promise<{ wayland?: boolean }>;
  /** Downloads, installs or restarts, by what the updater is at. */
  updates?: { apply(): Promise<unknown> };
  setTitleBarDim?(dim: boolean): unknown;
  setTitleBarLayout?(layout: 'compact' | 'columns'): unknown;
}

/** What the iPhone's hosting shell gives the web app. */
interface HostedShell {
  v: number;
  base?: string;
  /** Until when the meeting server's daily limit is used up. */
  limit?(): unknown;
  frame?(key: string, content: string): unknown;
  frameUrl(address: string): string;
  wake(pcId: string): unknown;
  forget(): unknown;
}

/** What the Android app gives the page that it hosts. */
interface PhoneHostPort {
  postMessage(json: string): void;
  onmessage?(event: { data: string }): void;
}

declare global {
  var tamselPhone: PhoneHostPort | undefined;
  var ostrel: DesktopBridge | undefined;
  var tamselHosted: HostedShell | undefined;
  interface Navigator {
    userAgentData?: { platform: string };
  }
}

export const desktopBridge = typeof globalThis.ostrel?.connect === 'function' ? globalThis.ostrel : undefined;
export const hostedShell = globalThis.tamselHosted?.v === 1 ? globalThis.tamselHosted : undefined;
export const phoneHostPort =
  typeof globalThis.tamselPhone?.postMessage === 'function' ? globalThis.tamselPhone : undefined;

export const clientKind = desktopBridge ? 'desktop' : 'pwa';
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
  desktopBridge?.platform || globalThis.navigator?.userAgentData?.platform || globalThis.navigator?.platform || '',
);
export const modKeyPrefix = osName === 'mac' ? '⌘' : 'Ctrl+';

/** The one-column layout of phones and narrow windows. Style sheets know it by the class "compact" of the root. */
export const compactLayout = signal(false);
export const coarsePointer = signal(false);
/** There is no room for a sidebar, a view and the side pane beside each other. */
export const noRoomForThree = signal(false);
export const pageVisible = signal(true);

export function watchCompactLayout(): void {
  const narrow = matchMedia('(max-width: 719px)');
  const coarse = matchMedia('(pointer: coarse)');
  const cramped = matchMedia('(max-width: 939px)');
  const update = () => {
    coarsePointer.value = coarse.matches;
    noRoomForThree.value = cramped.matches;
    compactLayout.value = narrow.matches || (clientKind === 'pwa' && coarse.matches);
    document.documentElement.classList.toggle('compact', compactLayout.value);
  };
  update();
  for (const query of [narrow, coarse, cramped]) query.addEventListener('change', update);
}

export function watchPageVisible(): void {
  const update = () => (pageVisible.value = !document.hidden);
  update();
  document.addEventListener('visibilitychange', update);
}

export function onPhone(): boolean {
  return limitedApp || phoneHostPort !== undefined || (clientKind === 'pwa' && coarsePointer.value);
}

export function hostedLimit(now: number): number | undefined {
  const until = hostedShell?.limit?.();
  return typeof until === 'number' && Number.isFinite(until) && until > now ? until : undefined;
}

/** Web and mail addresses only; anything else is ignored. */
export function openOutside(address: string): void {
  if (!/^(?:https?:\/\/|mailto:)/i.test(address)) return;
  if (!desktopBridge) return void window.open(address, '_blank', 'noopener,noreferrer');
  Promise.resolve()
    .then(() => desktopBridge.openExternal(address))
    .catch((error) => console.warn('[ostrel] the link could not be opened', error));
}

export function hapticTick(): void {
  // Browsers refuse, and complain, before the first tap.
  if (navigator.userActivation?.hasBeenActive) attempt(() => navigator.vibrate(8));
}
