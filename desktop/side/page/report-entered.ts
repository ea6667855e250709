import type { PageReport } from './side-page.ts';

/**
 * Tells once that somebody has entered something in this document, and again when the browser brings it back with that.
 * Where an editor takes the keys itself, nobody can know, and a letter counts. Runs in the page.
 */
export function reportEntered(tell: (report: PageReport) => void): void {
  let isEntered = false;
  const enter = () => {
    if (!isEntered) tell({ k: 'entered' });
    isEntered = true;
  };
  const hear = <Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void) =>
    window.addEventListener(name, (event) => void (event.isTrusted && listener(event)), {
      capture: true,
      passive: true,
    });
  for (const name of ['beforeinput', 'input', 'paste', 'drop'] as const) hear(name, enter);
  hear('keydown', ({ key, ctrlKey, altKey, metaKey }) => {
    if ([...key].length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey) enter();
  });
  hear('pageshow', ({ persisted }) => {
    if (persisted && isEntered) tell({ k: 'entered' });
    const [load] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
    if (persisted || load?.type === 'navigate') return;
    const fields = document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea');
    if ([...fields].some((field) => field.value !== field.defaultValue)) enter();
  });
}
