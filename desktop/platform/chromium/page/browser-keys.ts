// The browser's own keys and menus have no place in an app, printing has. The page still hears of each key.

const withControl = new Set([...'dfghjnorstuw+-=0', 'f4']);
const withShift = new Set([...'cimq', 'delete']);
const alone = new Set(['F1', 'F3', 'F5', 'F7', 'F11', 'F12']);
const writable = 'input, textarea, [contenteditable]:not([contenteditable=false])';

/** The app's page hears of a key first, and whether it took it. A frame in it could keep the key from us: there we are first. */
export function dropBrowserKeys(first: boolean): void {
  const drop = (event: KeyboardEvent) => void (isBrowserKey(event) && event.preventDefault());
  if (first) addEventListener('keydown', drop, true);
  // This began before the page did. Added anew with each key, it comes after all that the page has added since.
  else addEventListener('keydown', () => addEventListener('keydown', drop, { once: true }), true);
  addEventListener(
    'contextmenu',
    (event) => {
      const isText = event.target instanceof Element && event.target.closest(writable);
      if (!isText && !getSelection()?.toString()) event.preventDefault();
    },
    first,
  );
}

export function isBrowserKey({ key, ctrlKey, altKey, shiftKey }: KeyboardEvent): boolean {
  const name = key.toLowerCase();
  if (ctrlKey && !altKey) return withControl.has(name) || (shiftKey && withShift.has(name));
  return alone.has(key) || (shiftKey && key === 'Escape') || (altKey && /^Arrow(Left|Right)$/.test(key));
}
