type TabKeyPress = Record<'ctrlKey' | 'shiftKey' | 'altKey' | 'metaKey', boolean> & { type: string; key: string };

/** "main" is for the tab itself, "app" for the window's page, and "host" the page's own shortcut. */
interface TabCommand {
  for: 'main' | 'app' | 'host';
  command: string;
}

const withCommandKey: Record<string, TabCommand> = {
  ...commands('app', { t: 'new-tab', w: 'close-tab', l: 'address', f: 'find' }),
  ...commands('main', { r: 'reload', '=': 'zoom-in', '+': 'zoom-in', '-': 'zoom-out', '0': 'zoom-reset' }),
  ...commands('host', { b: 'b', k: 'k', ',': ',', n: 'n' }),
};
const withShift = commands('main', { r: 'hard-reload', '+': 'zoom-in', '=': 'zoom-in', t: 'reopen' });

/** What the commands that zoom do to the steps of a website's zoom; zero is back to its own size. */
export const zoomSteps: Record<string, 1 | -1 | 0> = { 'zoom-in': 1, 'zoom-out': -1, 'zoom-reset': 0 };

/** What a key in one of the window's browser tabs means. Nothing when it is for the website. */
export function tabKeyCommand(press: TabKeyPress, isMac: boolean, isLoading: boolean): TabCommand | undefined {
  if (press.type !== 'keydown') return undefined;
  const { ctrlKey, shiftKey, altKey, metaKey } = press;
  const key = press.key.length === 1 ? press.key.toLowerCase() : press.key;
  const mod = isMac ? metaKey : ctrlKey;
  const main = (command: string): TabCommand => ({ for: 'main', command });
  const app = (command: string): TabCommand => ({ for: 'app', command });

  const opensTools = key === 'F12' || (mod && shiftKey && (key === 'i' || key === 'j'));
  if (opensTools || (isMac && metaKey && altKey && key === 'i')) return main('devtools');
  if (key === 'F5') return main(shiftKey || ctrlKey ? 'hard-reload' : 'reload');
  if (key === 'F6' || (!isMac && altKey && !mod && key === 'd')) return app('address');
  if (key === 'Escape' && !mod && !altKey && !shiftKey) return isLoading ? main('stop') : undefined;
  if (!isMac && altKey && !mod && !shiftKey && /^Arrow(Left|Right)$/.test(key))
    return main(key === 'ArrowLeft' ? 'back' : 'forward');
  if (ctrlKey && !altKey && ['Tab', 'PageDown', 'PageUp'].includes(key)) {
    const isBack = key === 'PageUp' || (key === 'Tab' && shiftKey);
    return app(isBack ? 'previous-tab' : 'next-tab');
  }
  if (isMac && metaKey && !shiftKey && !altKey && (key === '[' || key === ']'))
    return main(key === '[' ? 'back' : 'forward');
  if (!mod || altKey) return undefined;
  if (shiftKey) return withShift[key];
  if (/^[1-9]$/.test(key)) return app(`tab-${key}`);
  if (key === (isMac ? 'y' : 'h')) return app('history');
  return withCommandKey[key];
}

function commands(goal: TabCommand['for'], keys: Record<string, string>): Record<string, TabCommand> {
  return Object.fromEntries(Object.entries(keys).map(([key, command]) => [key, { for: goal, command }]));
}
