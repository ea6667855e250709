/** Where something that floats beside an element goes: outside an open modal dialog it would be inert. */
export function layerHost(element: Element | null | undefined): HTMLElement {
  return element?.closest<HTMLElement>('dialog[open]') ?? document.body;
}

/** Draws an element of a modal dialog above that dialog. Gives the function that undoes it. */
export function showInTopLayer(element: HTMLElement): (() => void) | undefined {
  if (!element.isConnected || !element.closest('dialog[open]') || !element.showPopover) return undefined;
  const showing = () => element.isConnected && element.matches(':popover-open');
  element.popover ??= 'manual';
  if (!showing()) element.showPopover();
  return () => {
    if (showing()) element.hidePopover();
  };
}
