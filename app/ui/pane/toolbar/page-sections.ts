import { copyText } from '../../controls/copy-text.ts';
import { type MenuSection, sectionOf } from '../../controls/menus/menu-sections.ts';
import { canCall } from '../../foundation/link/session.ts';
import { modKeyPrefix, openOutside } from '../../foundation/platform.ts';
import { markPageRegion, markScreenRegion } from '../pointing/mark-region.ts';
import { openFind } from '../tabs/tab-actions.ts';
import { tabAddress } from '../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../tabs/workspace-tab.ts';
import { isHere, tellBrowser, websiteOf } from '../websites/websites-here.ts';

/** What can be done with the page that the tab shows. */
export function pageSections(tab: WorkspaceTab | undefined, space: string, chooseLogin: () => void): MenuSection[] {
  if (tab?.kind === 'screen' && canCall('computer.preview'))
    return [sectionOf([{ label: 'Mark a region', onSelect: markScreenRegion }])];
  if (!isHere(tab)) return [];
  const page = websiteOf(tab);
  const address = tabAddress(tab);
  const id = tab.tab;
  const zoom = page?.zoom ?? 100;
  const disabled = !page;
  const zoomBy = (step: 1 | -1 | 0) => () => tellBrowser({ action: 'zoom', id, step });
  return [
    sectionOf([
      { label: 'Find in page', hint: `${modKeyPrefix}F`, onSelect: () => openFind(space) },
      { label: 'Zoom in', hint: `${zoom}%`, disabled, onSelect: zoomBy(1) },
      { label: 'Zoom out', disabled, onSelect: zoomBy(-1) },
      { label: 'Actual size', disabled: zoom === 100, onSelect: zoomBy(0) },
      {
        label: page?.muted ? 'Unmute tab' : 'Mute tab',
        disabled,
        onSelect: () => tellBrowser({ action: 'mute', id }),
      },
      { label: 'Mark a region', disabled: !address, onSelect: () => markPageRegion(tab) },
      { label: 'DevTools', hint: 'F12', disabled, onSelect: () => tellBrowser({ action: 'devtools', id }) },
    ]),
    sectionOf([
      canCall('secrets.fillChoices') && {
        label: 'Fill login',
        hint: `${modKeyPrefix}Shift+L`,
        disabled: !address,
        onSelect: chooseLogin,
      },
      { label: 'Copy address', disabled: !address, onSelect: () => copyText(address) },
      { label: 'Open in system browser', disabled: !address, onSelect: () => openOutside(address) },
      page?.transient && { label: 'Keep tab', onSelect: () => tellBrowser({ action: 'keep', id }) },
    ]),
  ];
}
