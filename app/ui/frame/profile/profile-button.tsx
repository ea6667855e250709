import './profile-button.css';
import { OwnAvatar } from '../../controls/avatars/agent-avatar.tsx';
import type { Placement } from '../../controls/layers/place-popover.ts';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { lazyView } from '../../controls/lazy.tsx';

/** As with any menu, a closed one fetches its code. */
const LazyProfileMenu = lazyView(async () => (await import('./profile-menu.tsx')).ProfileMenu);

export function ProfileButton({ size, placement }: { size: number; placement: Placement }) {
  const { button, popover } = usePopover();
  return (
    <>
      <button type="button" class="profile-button touch-target" {...button}>
        <OwnAvatar size={size} title="Profile menu" />
      </button>
      <LazyProfileMenu {...popover} placement={placement} />
    </>
  );
}
