import type { ReadonlySignal } from '@preact/signals';
import { Button } from '../../../controls/button.tsx';

interface NewBelowPillProps {
  /** Nothing at the end of the chat, and empty without new lines. A signal, so that scrolling renders this and not the list. */
  count: ReadonlySignal<string | undefined>;
  onClick(): void;
}

export function NewBelowPill({ count: { value: count }, onClick }: NewBelowPillProps) {
  if (count === undefined) return null;
  const label = `Go to the newest message${count ? `, ${count} new below` : ''}`;
  return (
    <Button
      class="new-below"
      variant={count ? 'primary' : 'secondary'}
      icon="arrow-down"
      aria-label={label}
      onClick={onClick}
    >
      {count ? `${count} new` : null}
    </Button>
  );
}
