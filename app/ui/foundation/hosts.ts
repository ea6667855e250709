// The apps that may host this page: the desktop's window, the iPhone's shell and the Android app.
import { signal } from '@preact/signals';
import type { DesktopApi } from '../../../common/desktop/desktop-api.ts';

/** What the iPhone's hosting shell gives the web app. */
interface HostedShell {
  v: number;
  base?: string;
  /** Until when the meeting server's daily limit is used up. */
  limit?(): unknown;
  frame?(key: string, content: string): unknown;
  frameUrl(address: string): string;
  wake?(key: string, name: string): unknown;
  forget(): unknown;
}

/** What the Android app gives the page that it hosts. */
interface PhoneHostPort {
  postMessage(json: string): void;
  onmessage?(event: { data: string }): void;
}

declare global {
  var tamselPhone: PhoneHostPort | undefined;
  var ostrel: DesktopApi | undefined;
  var tamselHosted: HostedShell | undefined;
  interface Navigator {
    userAgentData?: { platform: string };
  }
}

export const desktopApi = typeof globalThis.ostrel?.connect === 'function' ? globalThis.ostrel : undefined;
export const hostedShell = globalThis.tamselHosted?.v === 1 ? globalThis.tamselHosted : undefined;
export const phoneHostPort =
  typeof globalThis.tamselPhone?.postMessage === 'function' ? globalThis.tamselPhone : undefined;

/** What the Android app says of the link that it keeps to the company. */
export const hostFacts = signal<{ pc?: string; limit?: number; tooOld?: string }>({});

/** Signs the phone out of this company. Its app does that, and then asks for a code. */
export function forgetPhone(): void {
  if (hostedShell) void hostedShell.forget();
  else phoneHostPort?.postMessage(JSON.stringify({ t: 'forget' }));
}

export function hostedLimit(now: number): number | undefined {
  const until = hostedShell?.limit?.();
  return typeof until === 'number' && Number.isFinite(until) && until > now ? until : undefined;
}
