import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { canCall, isAllowed } from '../../foundation/link/session.ts';
import { newAgentOpen } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { canRestartSetup, restartSetup } from '../../frame/palette/restart-setup.ts';
import { askManager, setupPrompt } from '../../tasks/ask-manager.ts';

/** Empty for somebody who may add nobody. */
export function teamAddMenu(): MenuSection[] {
  const hires = canCall('agents.create');
  return [
    sectionOf([
      hires && { label: 'Agent', onSelect: () => (newAgentOpen.value = true) },
      isAllowed('people.save') && { label: 'Person', onSelect: goTo.addPerson },
      hires && { label: 'Set up with AI…', onSelect: () => askManager(setupPrompt) },
    ]),
    sectionOf([canRestartSetup() && { label: 'Start setup again', onSelect: () => runOrNotify(restartSetup) }]),
  ].filter(({ items }) => items.length > 0);
}
