import type { ReadonlySignal } from '@preact/signals';
import { Button } from '../../../controls/button.tsx';

interface NewBelowPillProps {
  /** A signal, so that scrolling renders this and not the list. */
  count: ReadonlySignal<number>;
  /** Far from the newest lines, it shows without new ones too. */
  always: boolean;
  onClick(): void;
}

export function NewBelowPill({ count, always, onClick }: NewBelowPillProps) {
  const isNew = count.value > 0;
  if (!isNew && !always) return null;
  const label = `Go to the newest message${isNew ? `, ${count.value} new below` : ''}`;
  return (
    <Button class="new-below" variant="primary" icon="arrow-down" aria-label={label} onClick={onClick}>
      {isNew ? `${count.value} new` : 'Newest'}
    </Button>
  );
}
