import { hostOfPage } from '../../../common/browser/agent-view.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';

/** Pages see neither this world nor what calls out of it. */
export const worldName = 'ostrel-side';

interface PageFrame {
  url: string;
  parent: string;
  /** The address of whoever wrote what stands there, when it has none of its own. */
  writer: string;
}

/** The frames that one process draws of a page, and our world in each of them. */
export class PageWorlds {
  /** The outermost frame; empty until it is known. */
  main = '';
  readonly #frames = new Map<string, PageFrame>();
  /** Frames that went to another process, which may not tell of them yet, with the frames around them. */
  readonly moved = new Map<string, string>();
  /** The frame of each world. */
  readonly #worlds = new Map<number, string>();
  /** The same with the page's own, and who speaks there. */
  readonly #scripts = new Map<number, { frame: string; origin: string }>();
  /** Our worlds in whose documents somebody has entered something. */
  readonly #entered = new Set<unknown>();

  get frames(): string[] {
    return [...this.#frames.keys()];
  }

  has(frame: string): boolean {
    return this.#frames.has(frame);
  }

  parentOf(frame: string): string {
    return this.#frames.get(frame)?.parent ?? '';
  }

  urlOf(frame: string): string {
    return this.#frames.get(frame)?.url ?? '';
  }

  /** The address whose site answers for what stands in a frame; empty when that is the page around it. */
  writerOf(frame: string): string {
    const { url = '', writer = '' } = this.#frames.get(frame) ?? {};
    return hostOfPage(url) ? url : writer;
  }

  /** Where a script runs, ours or the page's own. Of what a page leaves behind, only the script's origin still tells. */
  scriptIn(context: unknown): { frame: string; origin: string } | undefined {
    return typeof context === 'number' ? this.#scripts.get(context) : undefined;
  }

  frameOf(world: unknown): string | undefined {
    return typeof world === 'number' ? this.#worlds.get(world) : undefined;
  }

  worldIn(frame: string): number | undefined {
    return [...this.#worlds].findLast(([, one]) => one === frame)?.[0];
  }

  get isEntered(): boolean {
    return this.#entered.size > 0;
  }

  entered(world: unknown): void {
    this.#entered.add(world);
  }

  add(world: number, frame: string): void {
    this.#worlds.set(world, frame);
  }

  /** As `Page.getFrameTree` gives it. */
  readTree(tree: unknown): void {
    const { frame, childFrames } = asObject(tree);
    this.#navigated(asObject(frame));
    for (const child of asObjects(childFrames)) this.readTree(child);
  }

  track(event: string, params: JsonObject): void {
    switch (event) {
      case 'Runtime.executionContextCreated': {
        const { id, name, auxData, origin } = asObject(params.context);
        if (typeof id === 'number') this.#begun(id, asText(asObject(auxData).frameId), asText(origin), asText(name));
        break;
      }
      case 'Runtime.executionContextDestroyed':
        this.#worlds.delete(Number(params.executionContextId));
        this.#entered.delete(params.executionContextId);
        this.#scripts.delete(Number(params.executionContextId));
        break;
      case 'Runtime.executionContextsCleared':
        this.#worlds.clear();
        this.#entered.clear();
        this.#scripts.clear();
        break;
      case 'Page.frameNavigated':
        this.#navigated(asObject(params.frame));
        break;
      case 'Page.frameAttached':
        this.#frames.set(asText(params.frameId), { url: '', parent: asText(params.parentFrameId), writer: '' });
        break;
      case 'Page.frameDetached':
        if (params.reason === 'swap') this.moved.set(asText(params.frameId), this.parentOf(asText(params.frameId)));
        this.#frames.delete(asText(params.frameId));
        break;
      case 'Target.detachedFromTarget':
        this.moved.delete(asText(params.targetId));
        break;
      case 'Page.navigatedWithinDocument': {
        const frame = this.#frames.get(asText(params.frameId));
        if (frame) frame.url = asText(params.url) || frame.url;
      }
    }
  }

  #begun(id: number, frame: string, origin: string, name: string): void {
    if (name === worldName) this.add(id, frame);
    this.#scripts.set(id, { frame, origin });
    const known = this.#frames.get(frame);
    if (known && hostOfPage(origin)) known.writer = origin;
  }

  #navigated({ id, parentId, url, urlFragment }: JsonObject): void {
    const [frame, parent] = [asText(id) || this.main, asText(parentId)];
    // What comes without an address may be written by the frame's last page. A tab's own page tells by its scripts.
    const writer = parent && url !== 'about:srcdoc' ? this.writerOf(frame) : '';
    if (!this.#frames.has(parent)) {
      // A new document of the outermost frame: of those within, none is left.
      this.#frames.clear();
      this.moved.clear();
      this.main = frame;
    }
    this.#frames.set(frame, { url: asText(url) + asText(urlFragment), parent, writer });
  }
}
