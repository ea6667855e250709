import { Lazy } from '../../controls/lazy.tsx';
import { updateState } from '../../data/load/store-state.ts';
import { desktopApi } from '../../foundation/hosts.ts';

const control = new Lazy(() => import('./update-control.tsx'));

/** The place of the desktop app's own update. */
export function UpdateSlot({ compact }: { compact?: boolean }) {
  const code = desktopApi?.updates && updateState.value ? control.get() : undefined;
  return code ? <code.UpdateControl compact={compact} /> : null;
}
