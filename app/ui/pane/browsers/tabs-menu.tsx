import type { BrowserTab } from '../../../../common/records/live-view.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { hostOf } from '../../../../common/web-address.ts';
import { IconButton } from '../../controls/button.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Menu } from '../../controls/menus/menu.tsx';
import { visibleName } from '../../conversation/attachments/file-chip.tsx';

const longestLabel = 120;

/** The tabs of a browser that runs elsewhere. */
export function TabsMenu({ tabs, onChoose }: { tabs: readonly BrowserTab[]; onChoose(tab: string): void }) {
  const { button, popover } = usePopover();
  const count = tabs.length;
  const items = tabs.map((tab) => ({
    label: tabLabel(tab),
    checked: tab.active,
    onSelect: () => !tab.active && onChoose(tab.tab),
  }));
  return (
    <>
      <IconButton
        icon="caret-down"
        size="small"
        iconSize={12}
        label={count > 0 ? `Tabs, ${count} open` : 'Tabs'}
        title="Tabs"
        disabled={count === 0}
        {...button}
      />
      {count > 0 && (
        <span class="count" aria-hidden="true">
          {count}
        </span>
      )}
      <Menu {...popover} label="Tabs" placement="bottom-end" sections={[{ items }]} />
    </>
  );
}

function tabLabel({ title, url }: Pick<BrowserTab, 'title' | 'url'>): string {
  return visibleName(cutText(title, longestLabel)).trim() || hostOf(url) || url || 'New tab';
}
