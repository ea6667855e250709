// The browser's own keys and menus have no place in an app. The page still hears of each key first.

const withControl = new Set(['d', 'f', 'g', 'h', 'j', 'n', 'o', 'p', 's', 't', 'u', 'w', '+', '-', '=', '0']);
const alone = new Set(['F1', 'F3', 'F5', 'F7', 'F11', 'F12']);
const writable = 'input, textarea, [contenteditable]:not([contenteditable=false])';

export function dropBrowserKeys(): void {
  addEventListener('keydown', (event) => {
    const { key, ctrlKey, altKey } = event;
    const isBrowsers = ctrlKey && !altKey ? withControl.has(key.toLowerCase()) : alone.has(key);
    if (isBrowsers || (altKey && /^Arrow(Left|Right)$/.test(key))) event.preventDefault();
  });
  addEventListener('contextmenu', (event) => {
    const isText = event.target instanceof Element && event.target.closest(writable);
    if (!isText && !getSelection()?.toString()) event.preventDefault();
  });
}
