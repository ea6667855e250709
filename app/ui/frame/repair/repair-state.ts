import { signal } from '@preact/signals';
import type { RepairState } from '../../../../common/records/repair-state.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPcWindow } from '../../foundation/platform.ts';

/** Why the company does not start; the window shows the repair screen while this is active. */
export const repairState = signal<RepairState | null>(null);

/** Asked at every opening of the link: after a repair the runtime starts anew. */
export function watchRepairState(): void {
  if (!isPcWindow) return;
  rpc.onOpen(async () => {
    repairState.value = await rpc.call('repair.state').catch(() => null);
  });
}
