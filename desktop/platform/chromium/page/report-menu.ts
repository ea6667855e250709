import type { MenuPlace } from '../../web-tabs.ts';

/** Runs in each frame of a website, in a world of its own. A page's own menu comes first. */
export function reportMenu(tell: (place: MenuPlace) => void): void {
  // So agents mark their pointer.
  let isAgent = false;
  addEventListener('pointerdown', ({ twist }) => void (isAgent = twist === 1), { capture: true, passive: true });
  addEventListener('contextmenu', (event) => {
    if (event.defaultPrevented || !event.isTrusted || isAgent) return;
    event.preventDefault();
    const [target] = event.composedPath();
    const element = target instanceof Element ? target : undefined;
    const link = element?.closest<HTMLAnchorElement>('a[href]')?.href;
    const isField = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
    const isText = element instanceof HTMLElement && element.isContentEditable;
    tell({
      x: event.screenX - screenX,
      y: event.screenY - screenY,
      ...(link && { link }),
      editable: isField ? !element.readOnly && !element.disabled : isText,
      selected: isField ? element.selectionStart !== element.selectionEnd : String(getSelection()) !== '',
    });
  });
}
