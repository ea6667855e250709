import { together } from '../listen.ts';
import { noteFloating } from './floating.ts';

/** Where something that floats beside an element goes: outside an open modal dialog it would be inert. */
export function layerHost(element: Element | null | undefined): HTMLElement {
  return element?.closest<HTMLElement>('dialog[open]') ?? document.body;
}

/** For whatever floats. In a modal dialog it is drawn above that dialog. Gives the function that undoes it. */
export function showInTopLayer(element: HTMLElement): () => void {
  const showing = () => element.isConnected && element.matches(':popover-open');
  if (element.isConnected && element.closest('dialog[open]') && element.showPopover) {
    element.popover ??= 'manual';
    if (!showing()) element.showPopover();
  }
  return together(noteFloating(element), () => showing() && element.hidePopover());
}
