import { Button, IconButton } from '../controls/button.tsx';
import { useBusyAction } from '../controls/hooks/use-busy-action.ts';
import { splitPartLabel } from '../data/splits/split-part-label.ts';
import type { StoppablePart } from './split-menu.ts';
import { canStopSplit, stopSplit } from './split-menu.ts';

/** Nothing for a part that has ended. */
export function StopSplitButton({ part, small }: { part: StoppablePart; small?: boolean }) {
  const [busy, run] = useBusyAction();
  if (!canStopSplit(part)) return null;
  const label = `Stop ${splitPartLabel(part)}`;
  const stop = () => run(() => stopSplit(part));
  if (small) return <IconButton size="small" icon="stop-circle" label={label} busy={busy} onClick={stop} />;
  return (
    <Button icon="stop-circle" aria-label={label} busy={busy} onClick={stop}>
      Stop
    </Button>
  );
}
