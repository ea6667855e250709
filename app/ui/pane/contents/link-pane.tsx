import { Button } from '../../controls/button.tsx';
import { visibleName } from '../../conversation/attachments/file-chip.tsx';
import { openOutside } from '../../foundation/platform.ts';
import { usePaneSpace } from '../pane-space.ts';
import { goToWebsite } from '../tabs/open-website.ts';
import type { PanelTab } from '../tabs/workspace-tab.ts';
import { websitePc } from '../websites/websites-here.ts';
import { PaneNote } from './pane-content.tsx';

/** It would load with the person's own sign-ins, so it waits for their press. */
export function LinkPane({ tab: { id, url, by } }: { tab: PanelTab<'link'> }) {
  const space = usePaneSpace();
  const open = () => (websitePc.peek() ? goToWebsite(url, { replace: id, space }) : openOutside(url));
  const who = visibleName(by?.name ?? '') || 'A colleague';
  return (
    <PaneNote icon="globe" text={`${who} put this page here.`}>
      <Button variant="primary" onClick={open}>
        Open page
      </Button>
    </PaneNote>
  );
}
