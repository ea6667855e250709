import type { WebsiteNews, WorkspaceLayout } from '../../common/records/side-tabs.ts';
import { keptWebsites, withWebsiteNews } from '../../runtime/pane/window-websites.ts';
import type { RuntimeClient } from '../runtime/runtime-client.ts';

/** The runtime as far as it keeps the tabs. The test may end it, and change them as other pages do. */
export class PlayedRuntime {
  connected = true;
  /** It does what it is told, and is killed before it can say so. */
  diesAnswering = false;
  #lives = 0;
  #heard = () => {};

  constructor(
    public layout: WorkspaceLayout,
    private readonly workspace: string,
  ) {}

  get rpc(): RuntimeClient {
    return this as unknown as RuntimeClient;
  }

  on(_event: string, listener: () => void): void {
    this.#heard = listener;
  }

  async subscribe(): Promise<void> {}

  async call(method: string, news: WebsiteNews): Promise<object> {
    if (!this.connected) throw new Error('The runtime is not running.');
    if (method === 'system.root') return { workspace: this.workspace };
    const life = this.#lives;
    await new Promise(setImmediate);
    if (life !== this.#lives) throw new Error('The runtime restarted.');
    this.layout = withWebsiteNews(this.layout, JSON.parse(JSON.stringify(news)));
    const websites = keptWebsites(this.layout);
    if (this.diesAnswering) {
      this.die();
      throw new Error('The runtime restarted.');
    }
    // What is on its way arrives, whatever becomes of its sender.
    await new Promise(setImmediate);
    return { websites };
  }

  die(): void {
    this.connected = this.diesAnswering = false;
    this.#lives++;
  }

  /** Another page, an agent or another PC. */
  change(layout: WorkspaceLayout): void {
    this.layout = layout;
    this.#heard();
  }

  ids(space = 'global'): string[] {
    return (this.layout[space]?.tabs ?? []).map(({ id }) => id);
  }
}
