import { copyText } from '../copy-text.ts';
import { closestTo, editableFields, listen } from '../listen.ts';
import { openContextMenu } from './context-menu.ts';
import { sectionOf } from './menu-sections.ts';

/** The browser's own menu has no place in the app's window: half of its entries do nothing there. */
export function replaceBrowserMenu(): void {
  listen(document, 'contextmenu', (event) => {
    if (event.defaultPrevented || closestTo(event, editableFields)) return;
    event.preventDefault();
    openTextMenu(event);
  });
}

/** The menu of a link or of selected text that has no other. */
function openTextMenu(event: MouseEvent): void {
  const selected = getSelection()?.toString().trim() ?? '';
  const link = closestTo(event, 'a[href]');
  if (!link && !selected) return;
  const address = link?.getAttribute('href')?.replace(/^mailto:/, '') ?? '';
  const sections = sectionOf([
    /^[^#/]/.test(address) && { label: 'Copy link', icon: 'copy', onSelect: () => copyText(address) },
    selected !== '' && { label: 'Copy selection', icon: 'copy', onSelect: () => copyText(selected) },
  ]);
  const opener = document.activeElement instanceof HTMLElement ? document.activeElement : null;
  openContextMenu(event.clientX, event.clientY, [sections], closestTo(event, 'dialog'), opener);
}
