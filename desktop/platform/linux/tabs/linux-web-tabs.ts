import { asObject, asObjects, asText } from '../../../../common/json.ts';
import type { WebTab, WebTabs, WebTabsOptions } from '../../web-tabs.ts';
import type { LinuxWindow } from '../linux-window.ts';
import { isWebsite } from './follow-page.ts';
import { LinuxWebTab, type PageSource } from './linux-web-tab.ts';
import type { TabFacts, TabsBrowser } from './tabs-browser.ts';

/** The person's websites over the app's window. Their browser starts with the first, and anew after a crash. */
export class LinuxWebTabs implements WebTabs {
  readonly #tabs = new Set<LinuxWebTab>();
  #browser?: Promise<TabsBrowser>;
  #isClosed = false;

  constructor(
    private readonly window: LinuxWindow,
    private readonly start: () => Promise<TabsBrowser>,
    private readonly options: WebTabsOptions,
  ) {}

  open(): WebTab {
    return this.#add(() => this.#openPage());
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    for (const tab of this.#tabs) tab.hasClosed();
    await this.#browser?.then(
      (browser) => browser.close(),
      () => {},
    );
  }

  readonly #openPage: PageSource = async () => {
    const browser = await this.#running();
    return { browser, opened: await browser.open() };
  };

  #add(first: PageSource): LinuxWebTab {
    const tab = new LinuxWebTab(this.window, this.#openPage, first);
    this.#tabs.add(tab);
    tab.onChange(() => {
      if (tab.state.gone === 'closed') this.#tabs.delete(tab);
    });
    return tab;
  }

  #running(): Promise<TabsBrowser> {
    if (this.#isClosed) return Promise.reject(new Error('The window was closed.'));
    this.#browser ??= this.#begin();
    return this.#browser;
  }

  async #begin(): Promise<TabsBrowser> {
    try {
      const browser = await this.start();
      browser.windows.onDialog = (dialog) => this.window.frame.putBelow(dialog);
      browser.onTab((event) => {
        if (event.what === 'removed') this.#tabOf(event.id)?.hasClosed();
        else if (event.what === 'changed') this.#tabOf(event.tab.id)?.hear(event.tab);
        else void this.#adopt(browser, event.tab).catch(() => {});
      });
      void browser.pipe.ended.then(() => {
        this.#browser = undefined;
        void browser.close();
      });
      return browser;
    } catch (error) {
      this.#browser = undefined;
      throw error;
    }
  }

  #tabOf(id: number | undefined): LinuxWebTab | undefined {
    return [...this.#tabs].find((tab) => tab.id === id);
  }

  /** A page opened it, or the browser itself, whose own pages have no place here. */
  async #adopt(browser: TabsBrowser, facts: TabFacts): Promise<void> {
    const opener = this.#tabOf(facts.openerTabId) ?? (await this.#openerOf(browser, facts.id));
    if (!opener) return void (await browser.ask('tabs.remove', facts.id));
    const { type } = asObject(await browser.ask('windows.get', facts.windowId));
    const asked = type === 'normal' ? (facts.active ? 'front' : 'behind') : 'window';
    const opened = await browser.takeOut(facts.id);
    const { pendingUrl, url: shown } = asObject(await browser.ask('tabs.get', facts.id));
    const url = asText(pendingUrl) || asText(shown);
    if (!isWebsite(url)) return void (await browser.ask('tabs.remove', facts.id));
    const tab = this.#add(async () => ({ browser, opened }));
    this.options.onPopUp(tab, { opener, url, asked });
  }

  async #openerOf(browser: TabsBrowser, id: number): Promise<LinuxWebTab | undefined> {
    const target = await browser.targetOf(id);
    const { targetInfos } = await browser.pipe.call('Target.getTargets');
    const opener = asObjects(targetInfos).find(({ targetId }) => targetId === target)?.openerId;
    return [...this.#tabs].find((tab) => opener !== undefined && tab.target === opener);
  }
}
