import { computed } from '@preact/signals';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { navigate, route } from '../foundation/routes/router.ts';

/** The row that the address names on its page. Whatever folds rows away opens for it. */
export const soughtRow = computed(() => (route.value.view === 'settings' ? route.value.row : undefined));

/** Goes on the row's controls: once the row is sought, it comes into view and the first of them takes the keys. */
export function useSoughtRow(name: string) {
  const controls = useRef<HTMLDivElement>(null);
  const sought = soughtRow.value === name;
  useLayoutEffect(() => {
    if (!sought || route.value.view !== 'settings') return;
    controls.current?.closest('.setting')?.scrollIntoView({ block: 'center' });
    controls.current?.querySelector('button')?.focus({ preventScroll: true });
    // Now the same link can lead here again.
    navigate({ view: 'settings', section: route.value.section }, { replace: true });
  }, [sought]);
  return controls;
}
