import { existsSync, lstatSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { attempt } from '../../common/attempt.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../common/errors.ts';
import { asObject, asObjects, isPlainObject, type JsonObject, tryParseJson } from '../../common/json.ts';
import {
  chatOfSpace,
  chatSpace,
  GLOBAL_SPACE,
  isSpaceKey,
  type KeptWebsite,
  type SideTabs,
  type StoredTab,
  tabSpace,
  type WebsiteNews,
  type WorkspaceLayout,
} from '../../common/records/side-tabs.ts';
import { mebibyte } from '../../common/sizes.ts';
import { systemClock } from '../../common/time/clock.ts';
import { readTextFile } from '../../machine/files/read-text-file.ts';
import { writeFileAtomic } from '../../machine/files/write-file-atomic.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import { dataEntries } from '../storage/data-entries.ts';
import { moveAside, rejectedPath } from '../storage/text-files/rejected-file.ts';
import { dropClosedWebTabs, mergeSideTabs, withMovedWebTabs } from './merge-side-tabs.ts';
import { localTabId, spaceForPages } from './shared-form.ts';
import { keptWebsites, withWebsiteNews } from './window-websites.ts';

const maxBytes = 4 * mebibyte;
/** Nobody is still writing a file that has been as it is for so long. */
const writtenMs = 30_000;
export const agentsShowText = 'I show others a browser with browser.show, which asks the owner first.';
const lastGood = { ns: 'sideTabs', key: 'lastGood' };

/**
 * The tabs of every space. Only the runtime writes the file, and people and agents who edit it, so each change reads,
 * changes and writes in one step. One that cannot be read is left alone while somebody may be writing it; then it moves
 * aside, and the last good layout takes its place.
 */
export class SideTabsFile {
  readonly #path: string;
  /** What pages are shown while somebody writes the file: an empty layout would close all their tabs. */
  #lastGood: WorkspaceLayout;
  #stops: (() => void)[] = [];

  constructor(private readonly services: Services) {
    this.#path = join(services.paths.data, dataEntries.sideTabs);
    this.#lastGood = wellFormedSpaces(asObject(services.kv.get(lastGood.ns, lastGood.key)));
  }

  start(): void {
    const { rootWatcher, bus, log, paths } = this.services;
    const older = join(paths.data, 'workspace-tabs.json');
    if (!existsSync(this.#path) && existsSync(older)) attempt(() => renameSync(older, this.#path));
    this.#stops = [
      rootWatcher.register(dataEntries.sideTabs, () => {
        if (this.#readFile()) this.#announce();
      }),
      bus.on('conversation.removed', ({ id }) =>
        guarded(log, 'side-tabs.json: a deleted chat stays listed', () => this.#dropChatTabs(id), { id }),
      ),
    ];
  }

  stop(): void {
    for (const stop of this.#stops.splice(0)) stop();
  }

  /** This PC, as tab ids name it. */
  get deviceId(): string {
    return this.services.pcs.self()?.id ?? '';
  }

  /** As it is stored; nothing while the file cannot be read. */
  layout(): WorkspaceLayout | undefined {
    return this.#read();
  }

  replace(before: WorkspaceLayout, after: WorkspaceLayout): void {
    this.#save(before, after);
  }

  sharedSideTabs(): SideTabs {
    const device = this.deviceId;
    const spaces = Object.entries(this.#read() ?? this.#lastGood).map(([key, space]) => [
      key,
      spaceForPages(space, device),
    ]);
    return { device, ...(this.services.host.sideView && { websites: true }), spaces: Object.fromEntries(spaces) };
  }

  /** Spaces that the page did not send stay as they are. */
  applyTabsLayout(
    given: JsonObject,
    closedIds: readonly string[],
    { known = {}, mayOpen = true }: { known?: JsonObject; mayOpen?: boolean } = {},
  ): void {
    const before = this.#read();
    if (!before) throw new OstrelError('conflict', 'side-tabs.json cannot be read right now.');
    const pc = this.deviceId;
    const closed = new Set(closedIds);
    let after = { ...before };
    for (const [key, space] of Object.entries(given)) {
      if (!isSpaceKey(key) || !isPlainObject(space)) continue;
      const knownThere = Array.isArray(known[key]) ? known[key] : undefined;
      const told = { known: knownThere, mayOpen };
      after[key] = mergeSideTabs(before[key]?.tabs ?? [], space, pc, closed, told);
    }
    after = withMovedWebTabs(after, given, pc);
    for (const [key, space] of Object.entries(after)) after[key] = dropClosedWebTabs(space, pc, closed);
    if (!mayOpen && newlyShown(before, after).length > 0) throw new OstrelError('forbidden', agentsShowText);
    this.#save(before, after);
  }

  /** From the window, which says what became of its websites; gives those that are open then. */
  takeWebsites(news: WebsiteNews): KeptWebsite[] {
    const before = this.#readForEdit();
    const after = withWebsiteNews(before, news);
    this.#save(before, after);
    return keptWebsites(after);
  }

  /** Adds the tab unless it is there, and shows it. */
  putTab(key: string, tab: StoredTab): void {
    if (!isSpaceKey(key)) throwBadRequest(`No such place: ${key}.`);
    const before = this.#readForEdit();
    const { tabs = [] } = before[key] ?? {};
    // Put there again, it is news again.
    const known = tabs.map((old) => (old.id === tab.id && tab.by ? { ...old, by: tab.by } : old));
    const listed = tabs.some(({ id }) => id === tab.id) ? known : [...tabs, tab];
    this.#save(before, { ...before, [key]: tabSpace(listed, tab.id) });
  }

  /** From the given space, or from all. Gives the spaces that had it, under its own id or the one other PCs know. */
  removeTab(id: string, from?: string): string[] {
    const before = this.#readForEdit();
    const ids = [id, localTabId(id, this.deviceId)];
    const had = Object.keys(before).filter(
      (key) => (from === undefined || key === from) && before[key]?.tabs.some((tab) => ids.includes(tab.id)),
    );
    const after = { ...before };
    for (const key of had) {
      const { tabs = [], shown } = before[key] ?? {};
      after[key] = tabSpace(
        tabs.filter((tab) => !ids.includes(tab.id)),
        shown,
      );
    }
    this.#save(before, after);
    return had;
  }

  spaceOfTab(id: string): string | undefined {
    const spaces = Object.entries(this.#read() ?? {});
    return spaces.find(([, { tabs }]) => tabs.some((tab) => tab.id === id))?.[0];
  }

  #readForEdit(): WorkspaceLayout {
    const text = 'side-tabs.json cannot be read right now (half written or edited by hand); I try again in a moment.';
    return this.#read() ?? throwUnavailable(text);
  }

  #dropChatTabs(chatId: string): void {
    const file = this.#readFile();
    if (!file) throw new Error('The file cannot be read.');
    const { [chatSpace(chatId)]: dropped, ...spaces } = asObject(file.spaces);
    if (dropped !== undefined) this.#write({ ...file, spaces });
  }

  #readFile(): JsonObject | undefined {
    const read = readTextFile(this.#path, { maxBytes });
    if (read.kind === 'missing') return { spaces: {} };
    const file = asObject(read.kind === 'ok' && tryParseJson(read.text));
    if (isPlainObject(file.spaces)) return file;
    // An earlier version knew one pane.
    return Array.isArray(file.tabs) ? { spaces: { [GLOBAL_SPACE]: file } } : this.#mend();
  }

  /** Gives nothing while somebody may still be writing the file. */
  #mend(): JsonObject | undefined {
    const { log, rootWatcher } = this.services;
    const changedAt = attempt(() => lstatSync(this.#path).mtimeMs);
    if (changedAt === undefined || Math.abs(systemClock.now() - changedAt) < writtenMs) return undefined;
    if (!moveAside(this.#path)) return undefined;
    const file = { version: 2, spaces: this.#lastGood };
    try {
      writeFileAtomic(this.#path, layoutText(file), rootWatcher);
    } catch (error) {
      // Without a file, there would be no tabs.
      attempt(() => renameSync(rejectedPath(this.#path), this.#path));
      throw error;
    }
    log.warn('side-tabs.json could not be used, so its last good state is back', { kept: rejectedPath(this.#path) });
    return file;
  }

  #read(): WorkspaceLayout | undefined {
    const file = this.#readFile();
    if (!file) return undefined;
    const spaces = wellFormedSpaces(asObject(file.spaces));
    if (!isDeepStrictEqual(spaces, this.#lastGood)) this.#remember(spaces);
    return spaces;
  }

  #remember(spaces: WorkspaceLayout): void {
    const { log, kv, clock } = this.services;
    this.#lastGood = spaces;
    guarded(log, 'side tabs not remembered', () => kv.set(lastGood.ns, lastGood.key, spaces, clock.now()));
  }

  #save(before: WorkspaceLayout, after: WorkspaceLayout): void {
    const spaces = wellFormedSpaces(after);
    if (JSON.stringify(spaces) === JSON.stringify(before)) return;
    this.#write({ version: 2, spaces });
    for (const tab of newlyShown(before, spaces)) this.services.paneShares.noteShown(tab);
  }

  #write(file: JsonObject): void {
    const text = layoutText(file);
    if (Buffer.byteLength(text) > maxBytes) throwBadRequest('Too many tabs are open. Close some first.');
    writeFileAtomic(this.#path, text, this.services.rootWatcher);
    this.#announce();
  }

  #announce(): void {
    const { log, bus } = this.services;
    guarded(log, 'side pane not announced', () => bus.emit('tabs.changed', this.sharedSideTabs()));
  }
}

/** The browser tabs that came into a chat's area, where its people see them. */
function newlyShown(before: WorkspaceLayout, after: WorkspaceLayout): StoredTab[] {
  return Object.entries(after).flatMap(([key, { tabs }]) => {
    const isNew = ({ id, panel }: StoredTab) =>
      (panel === undefined || panel === 'agent') && !before[key]?.tabs.some((tab) => tab.id === id);
    return chatOfSpace(key) === undefined ? [] : tabs.filter(isNew);
  });
}

function layoutText(file: JsonObject): string {
  return `${JSON.stringify(file, null, 1)}\n`;
}

function wellFormedSpaces(spaces: JsonObject): WorkspaceLayout {
  const layout: WorkspaceLayout = {};
  for (const [key, space] of Object.entries(spaces)) {
    const { shown, tabs: listed } = asObject(space);
    const tabs = asObjects(listed).filter((tab): tab is StoredTab => typeof tab.id === 'string');
    if (isSpaceKey(key) && tabs.length > 0) layout[key] = typeof shown === 'string' ? { shown, tabs } : { tabs };
  }
  return layout;
}
