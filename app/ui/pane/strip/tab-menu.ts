import type { SimpleWebTabAction } from '../../../../common/desktop/web-tab-record.ts';
import { chatOfSpace, GLOBAL_SPACE } from '../../../../common/records/side-tabs.ts';
import { copyText } from '../../controls/copy-text.ts';
import { type MenuSection, sectionOf } from '../../controls/menus/menu-sections.ts';
import { openOutside } from '../../foundation/platform.ts';
import { paneSpaces } from '../pane-space.ts';
import { closeOthers, closeTab, moveTab, moveToSpace } from '../tabs/tab-actions.ts';
import { tabIdsOf } from '../tabs/tab-store.ts';
import { tabAddress } from '../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../tabs/workspace-tab.ts';
import { showDownload, tellBrowser, websiteOf } from '../websites/websites-here.ts';

export function tabMenu(tab: WorkspaceTab, space: string): MenuSection[] {
  const ids = tabIdsOf(space);
  const place = ids.indexOf(tab.id);
  const other = paneSpaces.peek().find((one) => one !== space);
  const address = tabAddress(tab);
  const move = (label: string, to: number) => ({
    label,
    disabled: !ids[to],
    onSelect: () => moveTab(tab.id, to, space),
  });
  const page = websiteOf(tab);
  const download = page?.download;
  const tell = (action: SimpleWebTabAction) => page && tellBrowser({ action, id: page.id });
  const section = sectionOf([
    page?.transient && { label: 'Keep tab', onSelect: () => tell('keep') },
    { label: 'Close', onSelect: () => closeTab(tab.id, space) },
    { label: 'Close others', disabled: ids.length < 2, onSelect: () => closeOthers(tab.id, space) },
    move('Move left', place - 1),
    move('Move right', place + 1),
    tab.kind !== 'new' &&
      other !== undefined && {
        label:
          other === GLOBAL_SPACE
            ? 'Keep beside every chat'
            : `Keep beside this ${chatOfSpace(other) ? 'chat' : 'agent'} only`,
        onSelect: () => moveToSpace(tab.id, space, other),
      },
    page && { label: page.muted ? 'Unmute tab' : 'Mute tab', onSelect: () => tell('mute') },
    { label: 'Copy address', disabled: !address, onSelect: () => copyText(address) },
    { label: 'Open in system browser', disabled: !address, onSelect: () => openOutside(address) },
    page?.refusedSite !== undefined && { label: 'Allow more downloads', onSelect: () => tell('allow-downloads') },
    download?.state === 'saved' && { label: 'Show download', onSelect: () => showDownload(download) },
  ]);
  return [section];
}
