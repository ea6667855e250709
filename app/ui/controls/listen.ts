type Events = WindowEventMap & DocumentEventMap & HTMLElementEventMap;

/** Adds a listener and gives the function that removes it. */
export function listen<Name extends keyof Events>(
  target: EventTarget,
  name: Name,
  listener: (event: Events[Name]) => unknown,
  options?: AddEventListenerOptions,
): () => void {
  const handler = (event: Event) => void listener(event as Events[Name]);
  target.addEventListener(name, handler, options);
  return () => target.removeEventListener(name, handler, options);
}

/** One stop function out of several. */
export function together(...stops: ((() => void) | false | undefined)[]): () => void {
  return () => {
    for (const stop of stops) if (stop) stop();
  };
}

/** The element that an event happened in, or one around it, that matches. */
export function closestTo(event: Event, selector: string): HTMLElement | null {
  return event.target instanceof Element ? event.target.closest<HTMLElement>(selector) : null;
}

/** Whether the pointer or the keyboard, leaving something, went on to a part of what listens. */
export function staysInside({ currentTarget, relatedTarget }: DragEvent | FocusEvent): boolean {
  return currentTarget instanceof Node && relatedTarget instanceof Node && currentTarget.contains(relatedTarget);
}

export const editableFields = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])';
