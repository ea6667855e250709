import { isDeepStrictEqual } from 'node:util';
import {
  type InputCommand,
  inputCommand,
  type PictureGeometry,
  pictureGeometry,
} from '../../../common/browser/input-commands.ts';
import type { LiveInput } from '../../../common/browser/live-input.ts';
import { elsewhereText, isOnSite, type ShownSite } from '../../../common/browser/shown-site.ts';
import { dropUndefined, eachField } from '../../../common/columns.ts';
import { errorData } from '../../../common/error-data.ts';
import { throwUnavailable } from '../../../common/errors.ts';
import { asNumber, asObject, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { LiveFrame, PageMove, PulledView, SideTabState } from '../../../common/records/live-view.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { FramePuller, type PullRequest, type Viewer } from './frame-puller.ts';

const noWindow = 'Websites of the side browser run only where the app window can open.';
const renewMs = 2000;

export type SideNavigation = { url: string } | { action: PageMove } | { dialog: 'accept' | 'dismiss' };

type PictureSize = NonNullable<Viewer['size']>;

interface WatchedTab {
  tab: string;
  leases: Map<string, number>;
  /** What each viewer wants, the newest wish last: the desktop draws for that one. */
  sizes: Map<string, PictureSize>;
  state: SideTabState;
  frame?: LiveFrame;
  geometry?: PictureGeometry;
  renewedAt: number;
  ready?: Promise<void>;
  inputs: SerialQueue;
  listeners: Set<() => void>;
}

/** The websites in the window of this PC, as people elsewhere watch and use them. */
export class SideView {
  readonly #tabs = new Map<string, WatchedTab>();
  readonly #puller: FramePuller<SideTabState, LiveFrame>;
  #stamp = 0;

  constructor(private readonly services: Pick<Services, 'host' | 'clock' | 'pcs'>) {
    const { host, clock } = services;
    this.#puller = new FramePuller(
      {
        watch: (tab, { caller, size }) => this.watch(tab, caller, size),
        current: (tab) => this.current(tab),
        onChange: (tab, changed) => this.#onChange(tab, changed),
        on: seenOn,
      },
      clock,
    );
    host.sideView?.onUpdate((update) => this.#update(update));
  }

  pull(viewer: Viewer, request: PullRequest, signal: AbortSignal): Promise<PulledView<SideTabState>> {
    return this.#puller.pull(viewer, request, signal);
  }

  part(viewer: Pick<Viewer, 'caller' | 'view'>, at: number, index: number): { data: string } {
    return this.#puller.part(viewer, at, index);
  }

  /** Starts or joins the tab's live picture, until the returned function is called. */
  watch(tab: string, caller: string, size?: PictureSize): () => void {
    const watched = this.#tabs.get(tab) ?? this.#newTab(tab);
    const before = newestSize(watched);
    watched.leases.set(caller, (watched.leases.get(caller) ?? 0) + 1);
    if (size && !isSameSize(watched.sizes.get(caller), size)) {
      watched.sizes.delete(caller);
      watched.sizes.set(caller, size);
    }
    this.#renew(watched, !isSameSize(before, newestSize(watched)));
    let stays = true;
    return () => {
      if (stays) this.#leave(watched, caller);
      stays = false;
    };
  }

  async current(tab: string): Promise<{ state: SideTabState; frame?: LiveFrame }> {
    const watched = this.#tabs.get(tab);
    if (!watched) return { state: this.#blank(tab) };
    await watched.ready;
    return { state: watched.state, frame: watched.frame };
  }

  /** One after another, so that a word arrives in the order in which it was typed. */
  async input(tab: string, input: LiveInput, site?: ShownSite): Promise<void> {
    const view = this.#view();
    const watched = this.#tabs.get(tab);
    const commands: InputCommand[] = [inputCommand(input, watched?.geometry)];
    const send = async () => void (await view.input({ tab, commands, ...(site !== undefined && { site }) }));
    await (watched ? watched.inputs.run(send) : send());
  }

  async nav(tab: string, to: SideNavigation, site?: ShownSite): Promise<void> {
    await this.#view().nav({ tab, ...to, ...(site !== undefined && { site }) });
  }

  #view() {
    return this.services.host.sideView ?? throwUnavailable(noWindow);
  }

  #newTab(tab: string): WatchedTab {
    const watched = {
      tab,
      state: this.#blank(tab),
      renewedAt: Number.NEGATIVE_INFINITY,
      inputs: new SerialQueue(),
      leases: new Map(),
      sizes: new Map(),
      listeners: new Set<() => void>(),
    };
    this.#tabs.set(tab, watched);
    return watched;
  }

  #blank(tab: string): SideTabState {
    const pc = this.services.pcs.nameOf() ?? '';
    const page = { url: '', title: '', back: false, forward: false, loading: false };
    return { tab, pc, open: true, live: false, ...page, at: 0 };
  }

  #onChange(tab: string, changed: () => void): () => void {
    const listeners = this.#tabs.get(tab)?.listeners;
    listeners?.add(changed);
    return () => void listeners?.delete(changed);
  }

  #leave(watched: WatchedTab, caller: string): void {
    const { tab, leases, sizes } = watched;
    const left = (leases.get(caller) ?? 0) - 1;
    if (left > 0) {
      leases.set(caller, left);
      return;
    }
    const before = newestSize(watched);
    leases.delete(caller);
    sizes.delete(caller);
    if (leases.size > 0) {
      if (!isSameSize(before, newestSize(watched))) this.#renew(watched, true);
      return;
    }
    this.#tabs.delete(tab);
    this.services.host.sideView?.cast({ tab, on: false }).catch(() => {});
  }

  /** The desktop ends a picture that nobody asks for again. */
  #renew(watched: WatchedTab, atOnce: boolean): void {
    const now = this.services.clock.now();
    const since = now - watched.renewedAt;
    if (!atOnce && since >= 0 && since < renewMs) return;
    watched.renewedAt = now;
    const cast = this.#cast(watched);
    watched.ready ??= cast;
  }

  async #cast(watched: WatchedTab): Promise<void> {
    const { sideView } = this.services.host;
    const off = { open: false, live: false };
    if (!sideView) {
      this.#change(watched, { ...off, error: noWindow });
      return;
    }
    try {
      const view = newestSize(watched);
      const { page } = asObject(await sideView.cast({ tab: watched.tab, on: true, ...(view && { view }) }));
      this.#change(watched, { ...readPage(asObject(page)), open: true, live: true, error: undefined });
    } catch (thrown) {
      const { code, message } = errorData(thrown);
      const error = firstChars(message, 300) || 'The live picture of this tab could not start.';
      this.#change(watched, { ...off, open: code !== 'not_found', error });
    }
  }

  #update({ tab, page, live, error, frame }: JsonObject): void {
    const watched = this.#tabs.get(asText(tab));
    if (!watched) return;
    const state = { ...readPage(asObject(page)), open: true, live: live === true };
    const hasNewFrame = isPlainObject(frame) && this.#takeFrame(watched, frame);
    const hasChanged = this.#setState(watched, { ...state, error: firstChars(asText(error), 300) || undefined });
    if (hasNewFrame || hasChanged) tell(watched);
  }

  #takeFrame(watched: WatchedTab, { data, meta, site }: JsonObject): boolean {
    const { zoom, ...metadata } = asObject(meta);
    const sizes = Object.fromEntries(Object.entries(metadata).map(([name, value]) => [name, asNumber(value)]));
    const geometry = pictureGeometry(sizes, asNumber(zoom));
    if (typeof data !== 'string' || !geometry) return false;
    watched.geometry = geometry;
    const [width, height] = [sizes.deviceWidth, sizes.deviceHeight].map((size = 0) => Math.round(size)) as [
      number,
      number,
    ];
    const before = watched.frame;
    const host = asText(site) || undefined;
    const isSame = before?.data === data && before.width === width && before.height === height;
    if (isSame && before.site === host) return false;
    watched.frame = { tab: watched.tab, data, width, height, at: this.#nextStamp(), ...(host && { site: host }) };
    return true;
  }

  #change(watched: WatchedTab, changes: Partial<SideTabState>): void {
    if (this.#setState(watched, changes)) tell(watched);
  }

  #setState(watched: WatchedTab, changes: Partial<SideTabState>): boolean {
    const { state } = watched;
    const next = dropUndefined({ ...state, ...changes }) as SideTabState;
    if (isDeepStrictEqual(next, state)) return false;
    watched.state = { ...next, at: this.#nextStamp() };
    return true;
  }

  #nextStamp(): number {
    this.#stamp = Math.max(this.services.clock.now(), this.#stamp + 1);
    return this.#stamp;
  }
}

/** The tab for somebody who sees one host of it. What is saved there is its owner's. */
function seenOn(site: string, { state: { saved: _, ...state }, frame }: { state: SideTabState; frame?: LiveFrame }) {
  if (isOnSite(state.url, site)) return { state, ...(frame?.site === site && { frame }) };
  const { dialog: __, editing: ___, error, ...others } = state;
  const page = { url: '', title: '', back: false, forward: false, loading: false, live: false };
  // Before its first picture, nobody knows yet what stands there.
  const why = state.url ? elsewhereText : error;
  return { state: { ...others, ...page, ...(why !== undefined && { error: why }) } };
}

/** What a page may say of itself; the newest word replaces the last one whole. */
function readPage({ url, title, back, forward, loading, dialog, editing, saved }: JsonObject): Partial<SideTabState> {
  const { type, message } = asObject(dialog);
  return {
    url: firstChars(asText(url), 8192),
    title: firstChars(asText(title), 500),
    back: back === true,
    forward: forward === true,
    loading: loading === true,
    dialog: isPlainObject(dialog)
      ? { type: firstChars(asText(type), 20), message: firstChars(asText(message), 300) }
      : undefined,
    editing: asNumber(editing),
    saved: readSaved(saved),
  };
}

export function readSaved(sent: unknown): SideTabState['saved'] {
  const { file, name, failed } = asObject(sent);
  const number = asNumber(file);
  return number === undefined
    ? undefined
    : eachField<NonNullable<SideTabState['saved']>>({
        file: number,
        name: firstChars(asText(name), 300),
        failed: failed === true,
      });
}

function tell({ listeners }: WatchedTab): void {
  for (const changed of [...listeners]) changed();
}

function newestSize({ sizes }: WatchedTab): PictureSize | undefined {
  return [...sizes.values()].at(-1);
}

function isSameSize(one: PictureSize | undefined, other: PictureSize | undefined): boolean {
  return one?.width === other?.width && one?.height === other?.height;
}
