import type { PickedElement, WebDownloadRecord, WebTabKey } from '../../common/desktop/web-tab-record.ts';
import { throwUnavailable } from '../../common/errors.ts';
import { humanId } from '../../common/ids.ts';
import { asNumber, asText, type JsonObject } from '../../common/json.ts';
import { cleanAddress } from '../../common/redaction/clean-address.ts';
import { type Clock, systemClock } from '../../common/time/clock.ts';
import { minuteMs } from '../../common/time/durations.ts';
import type { WebTab } from '../platform/web-tabs.ts';
import type { OpenTabs } from './open-tabs.ts';
import type { AgentsPage, PersonTab, PersonTabs, TabOpener } from './person-tabs.ts';

interface Parts {
  tabs: OpenTabs;
  /** The app's page. */
  tell(key: WebTabKey): void;
  onChange(): void;
  /** When somebody last pressed or entered something in a tab. */
  usedAt(id: string): number;
  clock?: Clock;
}

const own = 'agent closes its own tab';
/** The part that had a preview has ended by then, or looks at other things. */
const leftMs = 10 * minuteMs;

export class AgentsTabs implements PersonTabs {
  readonly #tabs: OpenTabs;
  readonly #clock: Clock;

  constructor(private readonly parts: Parts) {
    this.#tabs = parts.tabs;
    this.#clock = parts.clock ?? systemClock;
  }

  list(): PersonTab[] {
    return this.#tabs.records().map(({ id, space, url, title }) => {
      const by = openerOf(this.#tabs.kept.get(id)?.by);
      return { id, space, url, title, ...(by && { by }) };
    });
  }

  shownIn(space: string): string | undefined {
    return this.#tabs.pages.shownIn(space);
  }

  lastShownIn(space: string): string | undefined {
    return this.#tabs.pages.lastShownIn(space);
  }

  page(id: string, { watching = false } = {}): WebTab | undefined {
    const page = this.#tabs.page(id);
    if (!page) return undefined;
    if (!page.isAlive) page.reload();
    if (watching) this.#tabs.pages.arrange();
    else this.#tabs.pages.use(page);
    return page.tab;
  }

  async open({ url, by, part, space, show, keep, before }: AgentsPage): Promise<string> {
    const { marks, pages } = this.#tabs;
    const preview = keep ? undefined : this.#previewFor({ by, part, space });
    const isFree = preview !== undefined && (!show || pages.shownIn(space) === preview);
    const opener = by.id === humanId ? undefined : { ...by, at: this.#clock.now() };
    const wanted = { ...(isFree && { id: preview }), space, front: show, ...(opener && { by: opener }) };
    const { id, address, page } = this.#tabs.prepare(url, wanted);
    if (!page) {
      this.#tabs.close(id, own);
      throwUnavailable('The window is closed.');
    }
    if (!keep) marks.preview(id, { agent: by.id, part, at: this.#clock.now() });
    if (!isFree) marks.opened(id, { behind: !show });
    pages.use(page);
    try {
      await before?.(id, page.tab);
    } catch (error) {
      // It would stay empty.
      if (!isFree) this.#tabs.close(id, own);
      throw error;
    }
    void page.load(address);
    if (preview && !isFree) this.#tabs.close(preview, own);
    return id;
  }

  #previewFor({ by, part, space }: Pick<AgentsPage, 'by' | 'part' | 'space'>): string | undefined {
    const { marks, kept, pages } = this.#tabs;
    const here = marks.previewsOf(by.id).filter(([id]) => kept.get(id)?.space === space);
    const since = this.#clock.now() - leftMs;
    const isLeft = (id: string, at: number) =>
      Math.max(at, this.parts.usedAt(id)) < since && pages.shownIn(space) !== id;
    const [id] = here.find(([, one]) => one.part === part) ?? here.find(([id, { at }]) => isLeft(id, at)) ?? [];
    return id;
  }

  async close(id: string, isOwn: boolean): Promise<boolean> {
    const page = this.#tabs.pages.get(id);
    const held = page && !isOwn ? await this.#tabs.pages.held('agent closes tab', [page]) : [];
    if (held.length === 0) this.#tabs.close(id, own);
    return held.length === 0;
  }

  keep(id: string): void {
    this.#tabs.marks.keep(id);
    this.parts.onChange();
  }

  release(id: string): void {
    this.resize(id);
  }

  resize(id: string, size?: { width: number; height: number }): boolean {
    const page = this.#tabs.pages.get(id);
    if (!page) return false;
    page.viewerSize = size;
    this.#tabs.pages.arrange();
    return !this.#tabs.pages.isShown(id);
  }

  picked(id: string, element: PickedElement | null): void {
    const page = this.#tabs.pages.get(id);
    if (!page?.controls.isPicking) return;
    if (element) {
      const url = cleanAddress(page.tab.state.url) ?? '';
      this.parts.tell({ id, action: 'pick', pick: { ...element, tab: id, url } });
      return;
    }
    page.controls.isPicking = false;
    this.parts.onChange();
  }

  download(id: string): WebDownloadRecord | undefined {
    return this.#tabs.download(id);
  }
}

function openerOf(by: JsonObject | undefined): TabOpener | undefined {
  if (!by) return undefined;
  const { id, name, chatId, at } = by;
  return { id: asText(id), name: asText(name), chatId: asText(chatId) || undefined, at: asNumber(at) };
}
