import { signal } from '@preact/signals';
import { compactLayout } from '../foundation/layout.ts';
import { UsageMeter } from './usage-meter.tsx';
import './profile-button.css';
import { OwnAvatar } from '../controls/avatars/agent-avatar.tsx';
import type { Placement } from '../controls/layers/place-popover.ts';
import { usePopover } from '../controls/layers/use-popover.ts';
import { LazyMenu } from '../controls/menus/lazy-menu.ts';
import type { MenuItem, MenuSection } from '../controls/menus/menu-sections.ts';
import { personIdentity } from '../data/organisation.ts';
import { paletteOpen, shortcutsOpen } from '../foundation/page-signals.ts';
import { goTo } from '../foundation/routes/router.ts';
import { comboLabel } from '../foundation/shortcuts.ts';
import { hasKeyboard } from './shortcuts/app-shortcuts.ts';
import { isOffered } from './views/areas.ts';
import { workSwitch } from './work-switch.ts';

/** In the phone's app, its companies. */
export const moreProfileSections = signal<MenuSection[]>([]);

export function ProfileButton({ size, placement }: { size: number; placement: Placement }) {
  const { button, popover } = usePopover();
  return (
    <>
      <button type="button" class="profile-button touch-target" aria-label="Profile" {...button}>
        <OwnAvatar size={size} />
      </button>
      <LazyMenu
        {...popover}
        placement={placement}
        label="Profile"
        sections={[...profileMenu(), ...moreProfileSections.value]}
        footer={compactLayout.value && <UsageMeter />}
      />
    </>
  );
}

function profileMenu(): MenuSection[] {
  const keys = (combo: string) => (hasKeyboard() ? comboLabel(combo) : undefined);
  const items: (MenuItem | false)[] = [
    isOffered('settings') && {
      label: 'Settings',
      icon: 'gear-six',
      hint: keys('mod+,'),
      onSelect: () => goTo.settings(),
    },
    {
      label: 'Search and commands',
      icon: 'magnifying-glass',
      hint: keys('mod+k'),
      onSelect: () => (paletteOpen.value = true),
    },
    hasKeyboard() && { label: 'Keyboard shortcuts', icon: 'command', onSelect: () => (shortcutsOpen.value = true) },
  ];
  const work = workSwitch();
  return [
    { title: personIdentity().name, items: items.filter((item) => item !== false) },
    { items: work ? [{ label: work.label, icon: work.icon, onSelect: work.run }] : [] },
  ];
}
