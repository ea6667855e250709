// Where a phone's sound goes in a call. Its app knows the ways; the page only asks for them and picks one.
import { signal } from '@preact/signals';
import type { JsonObject } from '../../../../common/json.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { hostFeature, nativePost, onNative } from '../../foundation/link/native/native-port.ts';

export interface AudioRoutes {
  routes: string[];
  current?: string;
}

export const audioRoutes = signal<AudioRoutes | undefined>(undefined);

const routeLabels: Record<string, string> = { earpiece: 'Phone', speaker: 'Speaker', bluetooth: 'Bluetooth' };
let listens = false;

export function routeLabel(route: string): string {
  return routeLabels[route] ?? route.charAt(0).toUpperCase() + route.slice(1);
}

/** Whether the phone was asked. Its answer comes into `audioRoutes`, now and whenever a route comes or goes. */
export function requestAudioRoutes(): boolean {
  if (!hostFeature('audioRoute')) return false;
  if (!listens) {
    listens = true;
    onNative('call.audioRoutes', (message) => {
      const known = readAudioRoutes(message);
      if (!known) return;
      audioRoutes.value = known;
      if (isName(message.error)) showToast({ title: 'Sound not changed', body: message.error, tone: 'error' });
    });
  }
  return nativePost({ t: 'call.audioRoutes' });
}

export function setAudioRoute(route: string): void {
  if (hostFeature('audioRoute')) nativePost({ t: 'call.audioRoute', route });
}

export function readAudioRoutes({ routes, current }: JsonObject): AudioRoutes | undefined {
  if (!Array.isArray(routes)) return undefined;
  return { routes: routes.filter(isName), ...(isName(current) && { current }) };
}

export function nextAudioRoute({ routes, current = '' }: AudioRoutes = { routes: [] }): string | undefined {
  return routes.length < 2 ? undefined : routes[(routes.indexOf(current) + 1) % routes.length];
}

/** "Sound: Phone – tap for Speaker" */
export function soundButtonText(known: AudioRoutes | undefined): string {
  const next = nextAudioRoute(known);
  return next ? `Sound: ${routeLabel(known?.current ?? 'earpiece')} – tap for ${routeLabel(next)}` : 'Sound';
}

export function soundCaption(known: AudioRoutes | undefined): string {
  return known?.current ? routeLabel(known.current) : 'Audio';
}

function isName(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
