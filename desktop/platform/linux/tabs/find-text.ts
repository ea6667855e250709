import { asNumber, asObject } from '../../../../common/json.ts';
import { type Found, findScript } from '../../chromium/page/find-text.ts';
import type { Tab } from '../../chromium/tab.ts';

export type { Found };

/** In the page's top frame. A step of 0 begins anew; no text ends it. */
export async function findText(page: Tab, text: string, step: 1 | -1 | 0): Promise<Found> {
  const world = { frameId: page.targetId, worldName: 'tamsel-find' };
  // The same one as before, unless the page has changed.
  const { executionContextId: contextId } = await page.call('Page.createIsolatedWorld', world);
  const { result } = await page.call('Runtime.evaluate', {
    expression: findScript(text, step),
    contextId,
    returnByValue: true,
  });
  const { matches, active } = asObject(asObject(result).value);
  return { matches: asNumber(matches) ?? 0, active: asNumber(active) ?? 0 };
}
