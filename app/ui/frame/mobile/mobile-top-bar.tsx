import { feedbackCells } from '../../feedback/key/feedback-cells.tsx';
import { canCall } from '../../foundation/link/session.ts';
import { paletteOpen, workspaceHasNewTab, workspaceSheetOpen } from '../../foundation/page-signals.ts';
import { navigate, route } from '../../foundation/routes/router.ts';
import { backButton, type Cell, searchCell } from '../header/cells.ts';
import { FrameHeader } from '../header/frame-header.tsx';
import { ProfileButton } from '../profile/profile-button.tsx';
import { UpdateSlot } from '../update/update-slot.tsx';
import type { PhoneView } from '../views/view.ts';
import { viewTitle } from '../views/views.tsx';

const paletteCell: Cell = {
  id: 'search',
  icon: 'magnifying-glass',
  label: 'Search',
  onClick: () => (paletteOpen.value = true),
};

const browserCell = (): Cell => ({
  id: 'browser',
  icon: 'browsers',
  label: 'Side pane',
  badge: workspaceHasNewTab.value ? 'dot' : undefined,
  onClick: () => (workspaceSheetOpen.value = true),
});

export function MobileTopBar({ view: { header, title, back } }: { view: PhoneView }) {
  const { search, cells = [] } = header?.() ?? {};
  return (
    <FrameHeader
      zone="phone"
      title={title ?? viewTitle(route.value)}
      lead={back && backButton(() => navigate({ view: back }), back === 'settings' ? 'All settings' : undefined)}
      search={search}
      cells={[
        { id: 'update', slot: <UpdateSlot compact /> },
        search ? searchCell(search) : paletteCell,
        ...cells.filter(({ id }) => id !== 'search'),
        ...(canCall('tabs.get') ? [browserCell()] : []),
        ...feedbackCells(),
        { id: 'profile', slot: <ProfileButton size={30} placement="bottom-end" /> },
      ]}
    />
  );
}
