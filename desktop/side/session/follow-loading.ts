import type { PageServer } from '../../../common/browser/side-answer.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { SideTab } from './side-tab.ts';

type Loading = Pick<SideTab, 'cdp' | 'refs' | 'dialog' | 'domReady'> & {
  -readonly [Fact in 'doc' | 'navigating' | 'answersForm']: SideTab[Fact];
} & { server?: PageServer };

/** Keeps what a tab knows of its document. `changed` hears of each step, and of requests. */
export function followLoading(tab: Loading, changed: () => void): void {
  const { cdp } = tab;
  /** How the last document of the top frame was asked for. */
  let asked = { loader: '', method: 'GET' };
  let answered: { loader: string; server?: PageServer } = { loader: '' };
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
    tab.server = answered.loader === loaderId ? answered.server : undefined;
    changed();
  });
  cdp.onAll('Network.requestWillBeSent', ({ type, frameId, loaderId, request }) => {
    if (type === 'Document' && frameId === cdp.mainFrame) {
      asked = { loader: asText(loaderId), method: asText(asObject(request).method) };
    }
    changed();
  });
  cdp.on('Network.responseReceived', ({ type, frameId, loaderId, response }) => {
    if (type !== 'Document' || frameId !== cdp.mainFrame) return;
    const { remoteIPAddress, remotePort } = asObject(response);
    const address = asText(remoteIPAddress);
    answered = {
      loader: asText(loaderId),
      ...(address && { server: { address, port: asNumber(remotePort) ?? 0 } }),
    };
  });
  for (const ended of ['Network.loadingFinished', 'Network.loadingFailed']) cdp.onAll(ended, changed);
}
