import type { SplitPartView } from '../../../common/records/split.ts';
import { hasEnded } from '../../../common/records/split.ts';
import type { MenuSection } from '../controls/menus/menu-sections.ts';
import { sectionOf } from '../controls/menus/menu-sections.ts';
import { runOrNotify } from '../controls/notices/toasts.ts';
import { upsertSplits } from '../data/splits/splits-cache.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';
import { goTo } from '../foundation/routes/router.ts';

export function splitPartMenu(part: SplitPartView): MenuSection[] {
  return [
    sectionOf([
      { label: 'Open', onSelect: () => goTo.split(part.agentId, part.id) },
      canStopSplit(part) && { label: 'Stop', danger: true, onSelect: () => stopSplit(part) },
    ]),
  ];
}

/** What it takes to stop a part. */
export type StoppablePart = Pick<SplitPartView, 'id' | 'idx' | 'title' | 'status'>;

export function canStopSplit(part: StoppablePart): boolean {
  return !hasEnded(part) && canCall('splits.stop');
}

export async function stopSplit({ id }: StoppablePart): Promise<void> {
  await runOrNotify(async () => {
    await rpc.call('splits.stop', { id });
    upsertSplits([(await rpc.call('splits.get', { id })).group]);
  }, 'Could not stop the split');
}
