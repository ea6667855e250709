import type { WorkspaceBrowserApi } from '../../../common/desktop/web-tab-record.ts';
import type { askDesktop } from './ask-desktop.ts';
import type { listeners } from './listeners.ts';

/** The page's way to the websites in its window. */
export function workspaceBrowser(
  ask: ReturnType<typeof askDesktop>,
  heard: ReturnType<typeof listeners>,
): WorkspaceBrowserApi {
  heard.on('workspace-browser:press', pressAgain);
  return Object.freeze({
    command: (command) => ask('workspace-browser:command', command),
    capture: (id) => ask('workspace-browser:capture', id),
    history: (request) => ask('workspace-browser:history', request),
    onChanged: (listener) => heard.on('workspace-browser:changed', listener),
    onKey: (listener) => heard.on('workspace-browser:key', listener),
  } as WorkspaceBrowserApi);
}

/** One of the page's own shortcuts, which was pressed in a website. */
function pressAgain(keys: KeyboardEventInit): void {
  const target = document.activeElement ?? document.body;
  for (const type of ['keydown', 'keyup']) {
    target.dispatchEvent(new KeyboardEvent(type, { ...keys, bubbles: true, cancelable: true }));
  }
}
