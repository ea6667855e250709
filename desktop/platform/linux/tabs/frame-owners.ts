import { asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import type { BrowserPipe } from '../../chromium/browser-pipe.ts';
import type { Tab } from '../../chromium/tab.ts';

/** The first of these pages that a frame lies in, or that opened the page it lies in. */
export async function pageOfFrame(pipe: BrowserPipe, pages: Tab[], frame: string): Promise<Tab | undefined> {
  const { targetInfos } = await pipe.call('Target.getTargets', { filter: [{}] });
  const targets = new Map(asObjects(targetInfos).map((target) => [asText(target.targetId), target]));
  const trees = new Map<Tab, string>();
  let at = frame;
  for (let steps = 0; at && steps <= targets.size; steps++) {
    const known = pages.find(({ targetId }) => targetId === at);
    if (known) return known;
    const target = targets.get(at);
    if (target) at = above(target);
    else {
      // A frame of the same site is part of a page, and no page to the browser's tools.
      if (trees.size === 0) for (const page of pages) trees.set(page, await frameTree(page));
      return [...trees].find(([, tree]) => tree.includes(at))?.[0];
    }
  }
  return undefined;
}

const above = ({ parentFrameId, openerId }: JsonObject) => asText(parentFrameId) || asText(openerId);

async function frameTree(page: Tab): Promise<string> {
  return JSON.stringify(await page.call('Page.getFrameTree').catch(() => ({})));
}
