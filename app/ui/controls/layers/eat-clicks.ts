import { listen, together } from '../listen.ts';

const trapMs = 800;

/** Keeps the tap that closed a popover from also acting on what lay beneath it. */
export function eatClicksAfterTouch(): void {
  const since = performance.now();
  const eat = (event: Event) => {
    if (performance.now() - since > trapMs) return stop();
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type === 'click') stop();
  };
  const stop = together(
    ...(['mousedown', 'mouseup', 'click'] as const).map((name) => listen(window, name, eat, { capture: true })),
    listen(window, 'pointerdown', () => stop(), { capture: true }),
  );
}
