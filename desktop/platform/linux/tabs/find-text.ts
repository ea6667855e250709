import { asNumber, asObject, asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import { type FindStep, type Found, goScript, markScript } from '../../chromium/page/find-text.ts';
import { Tab } from '../../chromium/tab.ts';

export type { Found };

interface Frame {
  id: string;
  session: Tab;
}

/** Finds a text in a website and in all its frames. */
export class TextFinder {
  /** The frames of other sites, each a page of its own to the browser's tools. */
  readonly #others = new Map<string, Tab>();
  /** The frame with the current one. */
  #at?: string;

  constructor(private readonly page: Tab) {}

  /** No text ends it. */
  async find(text: string, step: FindStep): Promise<Found> {
    const frames = await this.#frames();
    const counts = await Promise.all(frames.map((frame) => run(frame, markScript(text))));
    const matches = counts.reduce((sum, count) => sum + count, 0);
    const start = Math.max(
      0,
      frames.findIndex(({ id }) => id === this.#at),
    );
    // Once round, and back into the frame where it began.
    for (let steps = 0; matches > 0 && steps <= frames.length; steps++) {
      const at = (start + (step < 0 ? -steps : steps) + frames.length * 2) % frames.length;
      const frame = frames[at];
      const active = frame && counts[at] ? await run(frame, goScript(step, steps > 0)) : 0;
      if (!frame || active === 0) continue;
      this.#at = frame.id;
      return { matches, active: counts.slice(0, at).reduce((sum, count) => sum + count, active) };
    }
    this.#at = undefined;
    return { matches: 0, active: 0 };
  }

  async #frames(): Promise<Frame[]> {
    const { browser } = this.page;
    const { targetInfos } = await browser.call('Target.getTargets', { filter: [{ type: 'iframe' }] });
    const frames = await framesIn(this.page);
    const there = new Set(asObjects(targetInfos).map(({ targetId }) => asText(targetId)));
    for (const id of this.#others.keys()) if (!there.has(id)) this.#others.delete(id);
    // Of a frame's frames too, in whatever order the browser tells them.
    for (let left = asObjects(targetInfos), before = 0; left.length !== before; ) {
      before = left.length;
      const own = left.filter(({ parentFrameId }) => frames.some(({ id }) => id === parentFrameId));
      left = left.filter((target) => !own.includes(target));
      for (const id of own.map((target) => asText(target.targetId))) {
        const session = this.#others.get(id) ?? (await Tab.attach(browser, id).catch(() => undefined));
        if (!session) continue;
        this.#others.set(id, session);
        frames.push(...(await framesIn(session)));
      }
    }
    return frames;
  }
}

async function framesIn(session: Tab): Promise<Frame[]> {
  const { frameTree } = await session.call('Page.getFrameTree').catch(() => ({ frameTree: {} }));
  const listed = (tree: JsonObject): Frame[] => [
    { id: asText(asObject(tree.frame).id), session },
    ...asObjects(tree.childFrames).flatMap(listed),
  ];
  return listed(asObject(frameTree)).filter(({ id }) => id);
}

/** A frame that is gone meanwhile has none. */
async function run({ id: frameId, session }: Frame, expression: string): Promise<number> {
  try {
    // The same world as before, unless the page has changed.
    const world = await session.call('Page.createIsolatedWorld', { frameId, worldName: 'tamsel-find' });
    const given = { expression, contextId: world.executionContextId, returnByValue: true };
    const { result } = await session.call('Runtime.evaluate', given);
    return asNumber(asObject(result).value) ?? 0;
  } catch {
    return 0;
  }
}
