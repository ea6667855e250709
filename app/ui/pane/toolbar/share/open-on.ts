import type { PaneTarget, StoredTab } from '../../../../../common/records/side-tabs.ts';
import type { MenuSection } from '../../../controls/menus/menu-sections.ts';
import { showToast, toastError } from '../../../controls/notices/toasts.ts';
import { deviceList } from '../../../data/devices.ts';
import { deviceNames } from '../../../data/namesakes.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { movePathTab } from '../../contents/open-tabs.ts';
import type { PanelTab, WorkspaceTab } from '../../tabs/workspace-tab.ts';
import { shareEntryOf, tabPc } from './shared-entry.ts';

type TargetPc = PaneTarget['pcs'][number];

/** The PCs that the tab can be opened on; nothing when it is on the only one. */
export function openOnSections(
  tab: WorkspaceTab | undefined,
  targets: readonly PaneTarget[],
  space: string,
): MenuSection[] {
  const entry = shareEntryOf(tab);
  if (!tab || !entry || !canCall('pane.open')) return [];
  const thisPc = targets.find(({ me }) => me)?.pcs.find(({ self }) => self)?.id;
  const home = tabPc(entry, thisPc);
  const sections = targets
    .filter(({ pcs }) => pcs.length > 0)
    .map((target) => {
      const names = deviceNames(target.pcs.map((pc) => deviceList.items.value.find(({ id }) => id === pc.id) ?? pc));
      const items = target.pcs.map((pc) => ({
        label: names.get(pc.id) ?? pc.name,
        hint: pc.self ? pcText('This PC') : pc.online ? undefined : 'Offline',
        checked: pc.id === home,
        onSelect: () => pc.id !== home && openOn(tab, entry, { target, pc, space }),
      }));
      return { title: target.me ? 'My PCs' : target.name, items };
    });
  return sections.every(({ items }) => items.every(({ checked }) => checked)) ? [] : sections;
}

async function openOn(
  tab: WorkspaceTab,
  entry: StoredTab,
  { target, pc, space }: { target: PaneTarget; pc: TargetPc; space: string },
): Promise<void> {
  if (target.me && isPathTab(tab)) {
    movePathTab(tab, pc.self ? undefined : pc.id, space);
    return;
  }
  try {
    await rpc.call('pane.open', { person: target.id, pc: pc.id, entry });
    showToast({ title: `Opened on ${pc.name}` }, 2000);
  } catch (error) {
    toastError(error, `${pc.name} could not open that tab`);
  }
}

function isPathTab(tab: WorkspaceTab): tab is PanelTab<'file' | 'folder' | 'media'> {
  return tab.kind === 'file' || tab.kind === 'folder' || (tab.kind === 'media' && tab.path !== undefined);
}
