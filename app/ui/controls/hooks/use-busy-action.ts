import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { runOrNotify } from '../notices/toasts.ts';

export type RunAction = <Result>(
  action: () => Result | Promise<Result>,
  failureTitle?: string,
) => Promise<Result | undefined>;

/** Runs one action at a time. A failure becomes a notice and gives nothing, and so does a second call meanwhile. */
export function useBusyAction(): [busy: boolean, run: RunAction] {
  const [busy, setBusy] = useState(false);
  const running = useRef(false);
  const pressed = useRef<Element | null>(null);

  // A control loses the focus while it is disabled.
  useLayoutEffect(() => {
    if (!busy && document.activeElement === document.body && pressed.current instanceof HTMLElement)
      pressed.current.focus({ preventScroll: true });
  }, [busy]);

  const run: RunAction = async (action, failureTitle) => {
    if (running.current) return undefined;
    running.current = true;
    pressed.current = document.activeElement;
    setBusy(true);
    const result = await runOrNotify(action, failureTitle);
    running.current = false;
    setBusy(false);
    return result;
  };
  return [busy, run];
}
