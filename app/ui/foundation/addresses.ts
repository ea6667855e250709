import { shellAddress } from '../../../common/desktop/shell-addresses.ts';
import { isPcWindow, openOutside } from './platform.ts';

export function isWebAddress(text: string): boolean {
  return /^https?:\/\//i.test(text);
}

/** Opens a web or mail address that somebody wrote, outside the app. */
export function openLink(text: string): void {
  openOutside(text.trim());
}

/** Where the frame of a message's mini-app is served. */
export function sandboxAppUrl(messageId: string, blockIndex: number): string {
  const id = encodeURIComponent(messageId);
  if (isPcWindow) return shellAddress('ot-sandbox', 'app', `/${id}/${blockIndex}`);
  const origin = document.querySelector<HTMLMetaElement>('meta[name="ot-sandbox-origin"]')?.content ?? '';
  return `${origin.replace(/\/$/, '')}/sandbox/app?m=${id}&i=${blockIndex}`;
}

/** Where a page that an agent made is served, in the desktop's window alone. */
export function sandboxPageUrl(name: string): string {
  return shellAddress('ot-sandbox', 'page', `/${encodeURIComponent(name)}`);
}
