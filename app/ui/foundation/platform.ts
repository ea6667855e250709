import { signal } from '@preact/signals';

/** The desktop window will be the other kind. */
export const clientKind = 'pwa';

export const osName = osNameOf(navigator.platform);

/** The one-column layout of phones and narrow windows. */
export const compactLayout = signal(false);

export const pageVisible = signal(!document.hidden);

export function watchCompactLayout(): void {
  const query = matchMedia('(max-width: 719px), (pointer: coarse)');
  compactLayout.value = query.matches;
  query.addEventListener('change', () => (compactLayout.value = query.matches));
}

export function watchPageVisible(): void {
  document.addEventListener('visibilitychange', () => (pageVisible.value = !document.hidden));
}

/** Web and mail addresses only; anything else is ignored. */
export function openOutside(address: string): void {
  if (/^(?:https?:\/\/|mailto:)/i.test(address)) window.open(address, '_blank', 'noopener,noreferrer');
}

function osNameOf(platform: string): 'windows' | 'mac' | 'linux' | 'other' {
  if (/^win/i.test(platform)) return 'windows';
  if (/^mac|^darwin$/i.test(platform)) return 'mac';
  return /linux/i.test(platform) ? 'linux' : 'other';
}
