import { type MenuSection, sectionOf } from '../../controls/menus/menu-sections.ts';
import { paletteOpen, shortcutsOpen } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { comboLabel } from '../../foundation/shortcuts.ts';
import { hasKeyboard } from '../shortcuts/app-shortcuts.ts';
import { isOffered } from '../views/areas.ts';
import { workSwitch } from '../work-switch.ts';

/** What the profile menu holds wherever the page runs. */
export function generalSections(): MenuSection[] {
  const keys = (combo: string) => (hasKeyboard() ? comboLabel(combo) : undefined);
  const work = workSwitch();
  return [
    sectionOf([
      isOffered('settings') && {
        label: 'Settings',
        icon: 'gear-six',
        hint: keys('mod+,'),
        onSelect: () => goTo.settings(),
      },
      {
        label: 'Search',
        icon: 'magnifying-glass',
        hint: keys('mod+k'),
        onSelect: () => (paletteOpen.value = true),
      },
      hasKeyboard() && { label: 'Keyboard shortcuts', icon: 'command', onSelect: () => (shortcutsOpen.value = true) },
    ]),
    sectionOf([work && { label: work.label, icon: work.icon, onSelect: work.run }]),
  ];
}
