import { useLayoutEffect } from 'preact/hooks';
import { usePaneSpace } from '../../pane-space.ts';
import { addressAsk } from '../../tabs/tab-asks.ts';

/** Answers the request for the address field of this pane, also one that was made before the field was there. */
export function useAddressAsk(answer: () => void, active = true): void {
  const asked = addressAsk.value === usePaneSpace() && active;
  useLayoutEffect(() => {
    if (!asked) return;
    addressAsk.value = null;
    answer();
  }, [asked]);
}
