import { closestTo } from '../controls/listen.ts';
import { isPcWindow, osName } from '../foundation/platform.ts';
import { hasCommandKey } from '../foundation/shortcuts.ts';
import { addressAsk, closeTab, newTab, reopenClosed, showByCommand } from './tabs/tab-actions.ts';
import { shownTab } from './tabs/tab-store.ts';

const hasAddressField = new Set<string | undefined>(['file', 'folder', 'remote']);
const commandKeys: Record<string, string> = { t: 'new-tab', w: 'close-tab', l: 'address' };

/** A browser has these keys for its own tabs, so only the desktop window hands them to the pane. */
export function onPaneKey(event: KeyboardEvent, space: string): void {
  const isFree = !event.defaultPrevented && !event.isComposing && !closestTo(event, '[data-takes-keys]');
  const action = isPcWindow && isFree && actionOf(event);
  if (!action) return;
  event.preventDefault();
  paneKeyAction(action, space);
}

function actionOf(event: KeyboardEvent): string | undefined {
  const { ctrlKey, altKey, shiftKey } = event;
  const key = event.key?.toLowerCase();
  const mod = hasCommandKey(event);
  if (key === 'f6' || (key === 'd' && altKey && !mod && osName !== 'mac')) return 'address';
  if (altKey) return undefined;
  if (ctrlKey && ['tab', 'pagedown', 'pageup'].includes(key)) {
    return key === 'pageup' || (key === 'tab' && shiftKey) ? 'previous-tab' : 'next-tab';
  }
  if (!mod) return undefined;
  if (shiftKey) return key === 't' ? 'reopen' : undefined;
  return /^[1-9]$/.test(key) ? `tab-${key}` : commandKeys[key];
}

function paneKeyAction(action: string, space: string): void {
  const tab = shownTab(space);
  if (action === 'address' && hasAddressField.has(tab?.kind)) addressAsk.value = space;
  else if (action === 'address' || action === 'new-tab') newTab(space);
  else if (action === 'close-tab') closeTab(tab?.id ?? '', space);
  else if (action === 'reopen') reopenClosed(space);
  else showByCommand(action, space);
}
