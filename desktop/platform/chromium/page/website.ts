// Runs beside each website and each frame in it, as the browser's extensions do. The page comes first in everything.
import type { MenuPlace } from '../../web-tabs.ts';
import { isBrowserKey } from './browser-keys.ts';

/** Given by the line that the desktop process puts before this script. */
declare const takesMenus: boolean;
declare const chrome: { runtime: { sendMessage(told: MenuPlace | 'zoom'): void } };

const fields = 'input, textarea, [contenteditable]:not([contenteditable=false])';

/** So agents mark their pointer. */
let isAgent = false;
const markAgent = ({ twist }: PointerEvent) => void (isAgent = twist === 1);

function openMenu(event: MouseEvent): void {
  if (event.defaultPrevented || !event.isTrusted) return;
  event.preventDefault();
  // Any menu would open before the person, and take their keyboard.
  if (isAgent) return;
  const [target] = event.composedPath();
  const element = target instanceof Element ? target : undefined;
  const link = element?.closest<HTMLAnchorElement>('a[href]')?.href;
  const isField = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
  const isText = element instanceof HTMLElement && element.isContentEditable;
  chrome.runtime.sendMessage({
    x: event.screenX - screenX,
    y: event.screenY - screenY,
    ...(link && { link }),
    editable: isField ? !element.readOnly && !element.disabled : isText,
    selected: isField ? element.selectionStart !== element.selectionEnd : String(getSelection()) !== '',
  });
}

/** The browser zooms by itself, and only if the page lets it. */
const tellZoom = ({ ctrlKey, isTrusted }: WheelEvent) =>
  void (ctrlKey && isTrusted && chrome.runtime.sendMessage('zoom'));

const keepFromBrowser = (event: KeyboardEvent) => void (isBrowserKey(event) && event.preventDefault());

/** A file or a link that misses its field would take the place of the whole page. */
function keepPage(event: DragEvent): void {
  const [target] = event.composedPath();
  if (event.defaultPrevented || (target instanceof Element && target.closest(fields))) return;
  event.preventDefault();
  if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
}

function listen(): void {
  const first = { capture: true, passive: true };
  addEventListener('pointerdown', markAgent, first);
  if (takesMenus) addEventListener('contextmenu', openMenu);
  addEventListener('wheel', tellZoom, first);
  addEventListener('keydown', keepFromBrowser);
  for (const name of ['dragover', 'drop'] as const) addEventListener(name, keepPage);
}

listen();
// A page that is written anew, as many shops do with an invoice, loses every listener, and not this one.
new MutationObserver(listen).observe(document, { childList: true });
