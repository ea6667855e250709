import type { Page } from 'playwright-core';
import type { DesktopApi } from '../../common/desktop/desktop-api.ts';
import type {
  HistoryEntry,
  WebDownloadRecord,
  WebTabCommand,
  WebTabKey,
  WebTabRecord,
  WorkspaceBrowserApi,
} from '../../common/desktop/web-tab-record.ts';

declare global {
  /** What the test asks of the played browser. */
  var websites: {
    commands: WebTabCommand[];
    history: HistoryEntry[];
    /** How often a website left its place empty. */
    flashes: number;
    /** Its pictures wait for this. */
    camera?: Promise<unknown>;
    /** What the desktop tells by itself. */
    change(id: string, fields: Partial<WebTabRecord>): void;
    press(key: WebTabKey): void;
    saved(download: WebDownloadRecord): void;
  };
}

/**
 * Plays the browser of the window's websites. Each is a coloured sheet over the whole page, as its own window would be,
 * and its picture has another colour.
 */
function windowBrowser() {
  const records = new Map<string, WebTabRecord>();
  const listeners = {
    changed: new Set<(list: WebTabRecord[]) => void>(),
    download: new Set<(download: WebDownloadRecord) => void>(),
    key: new Set<(key: WebTabKey) => void>(),
  };
  const list = () => [...records.values()].map((record) => ({ ...record }));
  const listen =
    <Value>(set: Set<(value: Value) => void>) =>
    (listener: (value: Value) => void) => {
      set.add(listener);
      return () => void set.delete(listener);
    };
  const tell = () => {
    for (const listener of listeners.changed) listener(list());
  };
  globalThis.websites = {
    commands: [],
    history: [],
    flashes: 0,
    change(id, fields) {
      const record = records.get(id);
      if (record) records.set(id, { ...record, ...fields });
      tell();
    },
    press(key) {
      for (const listener of listeners.key) listener(key);
    },
    saved(download) {
      for (const listener of listeners.download) listener(download);
    },
  };

  function sheetOf(id: string): HTMLElement {
    const known = document.getElementById(id);
    if (known) return known;
    const sheet = Object.assign(document.createElement('div'), { id, className: 'played-website' });
    sheet.style.cssText = 'position: fixed; z-index: 99999; background: #fbf6ec; color: #8a3f1d; padding: 24px';
    sheet.append(records.get(id)?.url ?? '');
    document.documentElement.append(sheet);
    return sheet;
  }

  function run(command: WebTabCommand): void {
    if (command.action === 'open') {
      const { id, url, space = 'global' } = command;
      const title = new URL(url).host;
      records.set(id, { id, url, space, title, loading: false, back: records.has(id), forward: false });
    } else if (command.action === 'show') {
      const { x, y, width, height, cut = 0 } = command.bounds;
      const place = {
        left: `${x}px`,
        top: `${y}px`,
        width: `${width}px`,
        height: `${height}px`,
        boxSizing: 'border-box',
        clipPath: `inset(${cut}px 0 0)`,
      };
      Object.assign(sheetOf(command.id).style, place);
    } else if (['hide', 'close', 'leave'].includes(command.action) && 'id' in command) {
      const place = document.querySelector('.window-website > .place');
      const isLast = document.querySelectorAll('.played-website').length === 1;
      if (command.action === 'hide' && isLast && place && !place.querySelector('img')?.complete) websites.flashes++;
      document.getElementById(command.id)?.remove();
    }
    if (command.action === 'close' || command.action === 'leave') records.delete(command.id);
  }

  const browser: WorkspaceBrowserApi = {
    async command(command) {
      if (command.action !== 'list') globalThis.websites.commands.push(command);
      run(command);
      return list();
    },
    onChanged: listen(listeners.changed),
    onDownload: listen(listeners.download),
    async capture(id) {
      await websites.camera;
      const { offsetWidth: width, offsetHeight: height } = sheetOf(id);
      const canvas = Object.assign(document.createElement('canvas'), { width, height });
      const pen = canvas.getContext('2d')!;
      pen.fillStyle = '#e3f0e8';
      pen.fillRect(0, 0, width, height);
      const { url = '' } = records.get(id) ?? {};
      return { id, url, host: new URL(url).host, dataUrl: canvas.toDataURL('image/jpeg'), width, height };
    },
    async history(request) {
      if ('clear' in request) globalThis.websites.history = [];
      const { query = '', limit = 0 } = 'clear' in request ? {} : request;
      return globalThis.websites.history.filter(({ url, title }) => (url + title).includes(query)).slice(0, limit);
    },
    onKey: listen(listeners.key),
  };
  Object.assign(globalThis.ostrel as DesktopApi, { workspaceBrowser: browser });
}

/** Give the page its `desktopProcess` first. */
export async function playWindowBrowser(page: Page): Promise<void> {
  await page.addInitScript(windowBrowser);
}

export function commandsOf(page: Page, action?: WebTabCommand['action']): Promise<WebTabCommand[]> {
  return page.evaluate(
    (wanted) => globalThis.websites.commands.filter((command) => !wanted || command.action === wanted),
    action,
  );
}
