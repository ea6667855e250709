import { readFile, readlink } from 'node:fs/promises';
import { basename } from 'node:path';
import { askLoaded, type Extension } from '../../platform/linux/services/screen/ask-extension.ts';
import type { Desk } from '../../platform/x11/desk.ts';

const processIds = 2;
/** Some window managers put two frames around a window. */
export const frameDepth = 2;

/** What the server knows of windows, whatever their programs say. */
export class WindowFacts {
  static async of(desk: Desk): Promise<WindowFacts> {
    return new WindowFacts(desk, await desk.ask<Extension>('require', 'res'));
  }

  private constructor(
    readonly desk: Desk,
    private readonly resources: Extension,
  ) {}

  /** 0 for a program on another PC. */
  async pidOf(window: number): Promise<number> {
    const specs = [{ client: window, mask: processIds }];
    const ids = askLoaded<{ value: number[] }[]>(this.resources, 'QueryClientIds', specs);
    return (await ids.catch(() => []))[0]?.value[0] ?? 0;
  }

  async childrenOf(window: number): Promise<number[]> {
    const tree = this.desk.ask<{ children: number[] }>('QueryTree', window);
    return (await tree.catch(() => ({ children: [] }))).children;
  }

  async text(window: number, name: string): Promise<string> {
    const property = this.desk.ask<{ data: Buffer }>('GetProperty', 0, window, await this.desk.atom(name), 0, 0, 1024);
    return (await property.catch(() => ({ data: Buffer.alloc(0) }))).data.toString();
  }

  numbers(window: number, name: string): Promise<number[]> {
    return this.desk.property(window, name).catch(() => []);
  }

  async titleOf(window: number): Promise<string> {
    const [title, old] = await Promise.all([this.text(window, '_NET_WM_NAME'), this.text(window, 'WM_NAME')]);
    return title || old;
  }

  /** The root's own child around the window: the frame that the window manager gave it, or the window itself. */
  async outermost(window: number): Promise<number> {
    for (let at = window; at; ) {
      const { parent, root } = await this.desk
        .ask<{ parent: number; root: number }>('QueryTree', at)
        .catch(() => ({ parent: 0, root: 0 }));
      if (parent === root) return at;
      at = parent;
    }
    return 0;
  }

  /** The window that its manager lists, from the frame around it. */
  async listedIn(outermost: number): Promise<number> {
    const windows = outermost ? await this.within(outermost, frameDepth) : [];
    const states = await Promise.all(windows.map((window) => this.numbers(window, 'WM_STATE')));
    return windows[states.findIndex((state) => state.length > 0)] ?? outermost;
  }

  /** With the windows inside it, down to the given depth. */
  async within(window: number, depth: number): Promise<number[]> {
    const children = depth > 0 ? await this.childrenOf(window) : [];
    return [window, ...(await Promise.all(children.map((child) => this.within(child, depth - 1)))).flat()];
  }
}

/** As the settings name programs. */
export async function programName(pid: number): Promise<string> {
  const file = await readlink(`/proc/${pid}/exe`).catch(() => '');
  return file ? basename(file) : (await readFile(`/proc/${pid}/comm`, 'utf8').catch(() => '')).trim();
}
