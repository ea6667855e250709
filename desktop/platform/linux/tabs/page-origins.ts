import { asObject, asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import { keepNewest } from '../../../../common/keep-newest.ts';
import type { BrowserPipe } from '../../chromium/browser-pipe.ts';
import type { Tab } from '../../chromium/tab.ts';

const mostKept = 1000;

/** Which page a frame lies in, and which one opened that. */
export class PageOrigins {
  /** By page. A page that only saves a file is gone before anybody can ask the browser who opened it. */
  readonly #openers = new Map<string, string>();

  constructor(private readonly pipe: BrowserPipe) {
    pipe.on('Target.targetCreated', ({ targetInfo }) => {
      const { targetId, openerId } = asObject(targetInfo);
      if (!openerId) return;
      this.#openers.set(asText(targetId), asText(openerId));
      keepNewest(this.#openers, mostKept);
    });
  }

  /** The first of these pages that a frame lies in, or that opened the page it lies in. */
  async find(frame: string, pages: Tab[]): Promise<Tab | undefined> {
    const { targetInfos } = await this.pipe.call('Target.getTargets', { filter: [{}] });
    const targets = new Map(asObjects(targetInfos).map((target) => [asText(target.targetId), target]));
    const trees = new Map<Tab, string>();
    let at = frame;
    for (let steps = 0; at && steps <= targets.size + this.#openers.size; steps++) {
      const known = pages.find(({ targetId }) => targetId === at);
      if (known) return known;
      const above = aboveOf(targets.get(at)) || this.#openers.get(at);
      if (above || targets.has(at)) at = above ?? '';
      else {
        // A frame of the same site is part of a page, and no page to the browser's tools.
        if (trees.size === 0) for (const page of pages) trees.set(page, await frameTree(page));
        return [...trees].find(([, tree]) => tree.includes(at))?.[0];
      }
    }
    return undefined;
  }
}

const aboveOf = ({ parentFrameId, openerId }: JsonObject = {}) => asText(parentFrameId) || asText(openerId);

async function frameTree(page: Tab): Promise<string> {
  return JSON.stringify(await page.call('Page.getFrameTree').catch(() => ({})));
}
