import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';

/** Pages see neither this world nor what calls out of it. */
export const worldName = 'ostrel-side';

/** The frames that one process draws of a page, and our world in each of them. */
export class PageWorlds {
  /** The outermost frame; empty until it is known. */
  main = '';
  readonly #frames = new Map<string, { url: string; parent: string }>();
  /** The frame of each world. */
  readonly #worlds = new Map<number, string>();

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

  frameOf(world: unknown): string | undefined {
    return typeof world === 'number' ? this.#worlds.get(world) : undefined;
  }

  worldIn(frame: string): number | undefined {
    return [...this.#worlds].findLast(([, one]) => one === frame)?.[0];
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
        const { id, name, auxData } = asObject(params.context);
        if (name === worldName && typeof id === 'number') this.add(id, asText(asObject(auxData).frameId));
        break;
      }
      case 'Runtime.executionContextDestroyed':
        this.#worlds.delete(Number(params.executionContextId));
        break;
      case 'Runtime.executionContextsCleared':
        this.#worlds.clear();
        break;
      case 'Page.frameNavigated':
        this.#navigated(asObject(params.frame));
        break;
      case 'Page.frameAttached':
        this.#frames.set(asText(params.frameId), { url: '', parent: asText(params.parentFrameId) });
        break;
      case 'Page.frameDetached':
        this.#frames.delete(asText(params.frameId));
        break;
      case 'Page.navigatedWithinDocument': {
        const frame = this.#frames.get(asText(params.frameId));
        if (frame) frame.url = asText(params.url) || frame.url;
      }
    }
  }

  #navigated({ id, parentId, url, urlFragment }: JsonObject): void {
    const [frame, parent] = [asText(id) || this.main, asText(parentId)];
    if (!this.#frames.has(parent)) {
      // A new document of the outermost frame: of those within, none is left.
      this.#frames.clear();
      this.main = frame;
    }
    this.#frames.set(frame, { url: asText(url) + asText(urlFragment), parent });
  }
}
