import { PaneNote } from '../../contents/pane-content.tsx';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { BrowserMenu } from '../../toolbar/browser-menu.tsx';
import { showsLiveBrowser } from '../may-watch.ts';
import { OpenOutsideButton } from './open-outside-button.tsx';
import { RemoteWebTab } from './remote-web-tab.tsx';

export function RemoteWebsiteTab({ tab }: { tab: PanelTab<'remote'> }) {
  if (!showsLiveBrowser(tab)) {
    return (
      <PaneNote icon="globe" text="This tab cannot be shown here.">
        {tab.url && <OpenOutsideButton url={tab.url} />}
      </PaneNote>
    );
  }
  return <RemoteWebTab device={tab.device} tab={tab.tab} url={tab.url} title={tab.title} trail={<BrowserMenu />} />;
}
