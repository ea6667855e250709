import type { SideAnswer } from '../../common/browser/side-answer.ts';
import type { SideRequest } from '../../common/browser/side-request.ts';
import type { WebDownloadRecord } from '../../common/desktop/web-tab-record.ts';
import type { JsonObject } from '../../common/json.ts';
import { DocumentHold } from '../platform/chromium/document-hold.ts';
import type { WebTab, WebTabs } from '../platform/web-tabs.ts';
import type { PersonTab, PersonTabs } from '../tabs/person-tabs.ts';
import { SideCast } from './cast/side-cast.ts';
import { realTabs } from './real-tabs.test-support.ts';
import type { PointerReport } from './show-motion.ts';
import { SideBrowser } from './side-browser.ts';

interface Pages {
  open(): Promise<WebTab>;
  hold: WebTabs['holdDocuments'];
}

function unseenPages(): Pages {
  const { open, browser } = realTabs();
  const hold = new DocumentHold(browser);
  return { open, hold: (mayLoad) => hold.set(mayLoad) };
}

/** The side browser over real pages, in tabs that the test keeps in the window's place. */
export function playedTabs({ open, hold }: Pages = unseenPages()) {
  const pages = new Map<string, { web: WebTab; space: string; by?: PersonTab['by'] }>();
  const pointers: PointerReport[] = [];
  /** When the person did something before this PC. */
  const uses: number[] = [];
  let front: string | undefined;
  let download: WebDownloadRecord | undefined;
  const updates: JsonObject[] = [];
  const add = async (space: string, by?: PersonTab['by']) => {
    const id = `web-${pages.size + 1}`;
    const web = await open();
    pages.set(id, { web, space, by });
    return { id, web };
  };
  const tabs: PersonTabs = {
    list: () =>
      [...pages].map(([id, { web, space, by }]) => ({ id, space, url: web.state.url, title: web.state.title, by })),
    shownIn: () => front,
    lastShownIn: () => undefined,
    page: (id) => pages.get(id)?.web,
    async open({ url, space, by, before }) {
      const { id, web } = await add(space, by);
      await before?.(id, web);
      // The agent is told of a page that does not load, and the test may end before it has.
      void web.load(url).catch(() => {});
      return id;
    },
    async close(id, isOwn) {
      const mayGo = isOwn || !(await side.holdsUnsent(id));
      if (mayGo) pages.delete(id);
      return mayGo;
    },
    keep() {},
    release() {},
    resize: () => true,
    picked() {},
    download: () => download,
  };
  const side = new SideBrowser({
    tabs: () => tabs,
    hold,
    personUses: () => void uses.push(Date.now()),
    pointer: (report) => void pointers.push(report),
    person: () => ({ kind: 'person', id: 'human', name: 'Dana' }),
  });
  const cast = new SideCast({ side, tabs: () => tabs, send: (update) => void updates.push(update) });
  const ask = (request: Omit<SideRequest, 'agent'>): Promise<SideAnswer> =>
    side.call({ agent: { id: '1.1', name: 'Mara' }, ...request });
  return {
    side,
    cast,
    ask,
    pointers,
    updates,
    uses,
    pages,
    saves: (file: WebDownloadRecord) => void (download = file),
    /** The person turns to this tab. */
    lookAt: (id: string) => void (front = id),
    /** The person opens a page of their own. */
    async show(url: string, space = 'global') {
      const { id, web } = await add(space);
      await web.load(url);
      return { id, web };
    },
    /** The ref of the element whose line says so. */
    async refOf(query: string, tab?: string): Promise<string> {
      const { text = '' } = await ask({ action: 'find', query, tab });
      return /\[ref=(\w+)\]/.exec(text)?.[1] ?? '';
    },
  };
}
