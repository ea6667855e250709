import { copyText } from '../copy-text.ts';
import { closestTo } from '../listen.ts';
import { openContextMenu } from './context-menu.ts';
import { sectionOf } from './menu-sections.ts';

/** The menu of a link or of selected text that has no other. */
export function openTextMenu(event: MouseEvent, link: HTMLElement | null, selected: string): void {
  const address = link?.getAttribute('href')?.replace(/^mailto:/, '') ?? '';
  const sections = sectionOf([
    /^[^#/]/.test(address) && { label: 'Copy link', icon: 'copy', onSelect: () => copyText(address) },
    selected !== '' && { label: 'Copy selection', icon: 'copy', onSelect: () => copyText(selected) },
  ]);
  const opener = document.activeElement instanceof HTMLElement ? document.activeElement : null;
  openContextMenu(event.clientX, event.clientY, [sections], closestTo(event, 'dialog'), opener);
}
