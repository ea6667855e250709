import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { SideTab } from './side-tab.ts';

type Loading = Pick<SideTab, 'cdp' | 'refs' | 'dialog' | 'domReady'> & {
  -readonly [Fact in 'doc' | 'navigating' | 'answersForm']: SideTab[Fact];
};

/** Keeps what a tab knows of its document. `changed` hears of each step, and of requests. */
export function followLoading(tab: Loading, changed: () => void): void {
  const { cdp } = tab;
  /** How the last document of the top frame was asked for. */
  let asked = { loader: '', method: 'GET' };
  const set = (navigating: boolean) => () => {
    tab.navigating = navigating;
    tab.domReady = !navigating;
    changed();
  };
  const ofPage = (act: () => void) => (params: JsonObject) => {
    if (params.frameId === cdp.mainFrame) act();
  };
  cdp.on('Page.frameStartedLoading', ofPage(set(true)));
  cdp.on('Page.frameStoppedLoading', ofPage(set(false)));
  cdp.on('Page.domContentEventFired', set(false));
  cdp.on('Page.loadEventFired', set(false));
  cdp.on('Page.navigatedWithinDocument', ofPage(changed));
  cdp.on('Page.frameNavigated', ({ frame }) => {
    const { parentId, loaderId } = asObject(frame);
    if (parentId) return;
    tab.doc++;
    tab.domReady = false;
    tab.refs.clear();
    tab.dialog = undefined;
    tab.answersForm = asked.loader === loaderId && asked.method !== 'GET';
    changed();
  });
  cdp.onAll('Network.requestWillBeSent', ({ type, frameId, loaderId, request }) => {
    if (type === 'Document' && frameId === cdp.mainFrame) {
      asked = { loader: asText(loaderId), method: asText(asObject(request).method) };
    }
    changed();
  });
  for (const ended of ['Network.loadingFinished', 'Network.loadingFailed']) cdp.onAll(ended, changed);
}
