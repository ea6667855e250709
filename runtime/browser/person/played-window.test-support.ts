import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { playedTabs } from '../../../desktop/side/played-tabs.test-support.ts';
import type { toolsOf } from '../../../tests/support/call-tool.ts';
import type { Services } from '../../services.ts';

/** Gives the company a window whose websites are real pages. */
export function playedWindow(services: Services) {
  const played = playedTabs();
  Object.assign(services.host, { sideBrowser: (request: JsonObject) => played.side.call(request) });

  /** An agent names elements there by refs alone. */
  async function refOf(css: string, id: string): Promise<string> {
    const { cdp, refs } = played.side.watched(id) ?? {};
    const expression = `document.querySelector(${JSON.stringify(css)})`;
    const found = asObject((await cdp?.send('Runtime.evaluate', { expression }))?.result);
    const described = await cdp?.send('DOM.describeNode', { objectId: asText(found.objectId) });
    const ref = `s${asObject(described?.node).backendNodeId}`;
    refs?.set(ref, { role: '', name: '' });
    return ref;
  }

  /** The agent's tools, for a test that was written for its own browser. */
  function inChat(call: ReturnType<typeof toolsOf>): ReturnType<typeof toolsOf> {
    let tab = '';
    const there = async (name: string, { css, ...args }: JsonObject = {}, callId?: string) => {
      if (name === 'browser.tabs' && args.activate) {
        tab = String(args.activate).replace('t', 'web-');
        return call('browser.snapshot', { tab });
      }
      const ref = typeof css === 'string' && { ref: await refOf(css, tab) };
      const moves = ['browser.act', 'browser.batch'].includes(name) && { motion: 'instant' };
      const place = name === 'browser.open' ? { where: 'chat', newTab: true } : moves;
      const result = await call(name, { ...args, ...place, ...ref }, callId);
      tab = asText(asObject(result.structured).tab) || tab;
      return result;
    };
    return Object.assign(there, call);
  }
  return { ...played, inChat };
}
