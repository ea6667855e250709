import type { ReadonlySignal } from '@preact/signals';
import { Button } from '../../../controls/button.tsx';

/** Takes a signal, so that scrolling renders this and not the list. */
export function NewBelowPill({ count, onClick }: { count: ReadonlySignal<number>; onClick(): void }) {
  if (count.value <= 0) return null;
  const label = `Go to the newest message, ${count.value} new below`;
  return (
    <Button class="new-below" variant="primary" icon="arrow-down" aria-label={label} onClick={onClick}>
      {count.value} new
    </Button>
  );
}
