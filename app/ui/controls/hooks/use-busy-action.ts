import { useRef, useState } from 'preact/hooks';
import { runOrNotify } from '../notices/toasts.ts';

type Run = <Result>(action: () => Result | Promise<Result>, failureTitle?: string) => Promise<Result | undefined>;

/** Runs one action at a time. A failure becomes a notice and gives nothing, and so does a second call meanwhile. */
export function useBusyAction(): [busy: boolean, run: Run] {
  const [busy, setBusy] = useState(false);
  const running = useRef(false);
  const run: Run = async (action, failureTitle) => {
    if (running.current) return undefined;
    running.current = true;
    setBusy(true);
    const result = await runOrNotify(action, failureTitle);
    running.current = false;
    setBusy(false);
    return result;
  };
  return [busy, run];
}
