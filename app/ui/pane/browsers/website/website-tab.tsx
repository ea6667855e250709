import { PaneNote } from '../../contents/pane-content.tsx';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { BrowserMenu } from '../../toolbar/browser-menu.tsx';
import { isHere } from '../../websites/websites-here.ts';
import { WindowWebsite } from '../../websites/window-website.tsx';
import { showsLiveBrowser } from '../may-watch.ts';
import { OpenOutsideButton } from './open-outside-button.tsx';
import { RemoteWebTab } from './remote-web-tab.tsx';

/** In the window of this PC or of another one. */
export function WebsiteTab({ tab }: { tab: PanelTab<'remote'> }) {
  if (isHere(tab)) return <WindowWebsite key={tab.id} tab={tab} />;
  if (!showsLiveBrowser(tab)) {
    return (
      <PaneNote icon="globe" text="This tab cannot be shown here.">
        {tab.url && <OpenOutsideButton url={tab.url} />}
      </PaneNote>
    );
  }
  return <RemoteWebTab device={tab.device} tab={tab.tab} url={tab.url} title={tab.title} trail={<BrowserMenu />} />;
}
