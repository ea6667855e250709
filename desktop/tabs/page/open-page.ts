import type { WebTabRecord } from '../../../common/desktop/web-tab-record.ts';
import { asObject, asText } from '../../../common/json.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { Devtools, WebPlace, WebTab } from '../../platform/web-tabs.ts';
import type { Shade } from '../../window/title-bar.ts';
import type { BrowserHistory } from '../past/browser-history.ts';
import type { SiteZoom } from '../past/site-zoom.ts';
import { PageControls } from './page-controls.ts';

const maxBytes = 128 * 1024;
const limitMs = 5_000;
const maxTried = 3;

export interface PageFollower {
  /** Whatever the app's page shows of it. */
  onChange(page: OpenPage): void;
  onMove(page: OpenPage): void;
  /** It has ended by itself. */
  onClosed(page: OpenPage): void;
}

interface Parts {
  zoom: SiteZoom;
  history: BrowserHistory;
  /** An agent opened the tab: the person has not been there. */
  isAgents: boolean;
  follower: PageFollower;
  /** Another page opened it, and it may close itself again. */
  opener?: string;
}

/** Where a page stands: in the window, or out of sight, where it paints only for agents and other devices. */
export type Stand = { at: WebPlace } | { paints: boolean; size?: { width: number; height: number } };

const notLoaded = 'This page could not be loaded. Check the address or try again.';
const crashed = 'This page stopped responding. Reload to try again.';

/** A website that is loaded. */
export class OpenPage {
  readonly controls: PageControls;
  error?: string;
  /** When an agent last worked in it; 0 for never. */
  usedAt = 0;
  /** How large somebody on another device wants it. */
  viewerSize?: { width: number; height: number };
  #icon?: { address: string; data?: string };
  #wanted = '';
  #wasLoading = false;
  #stood = '';
  #shade: Shade = 'light';
  readonly #stop: () => void;

  constructor(
    readonly id: string,
    readonly tab: WebTab,
    private readonly parts: Parts,
  ) {
    this.controls = new PageControls(tab, parts.zoom);
    this.#stop = tab.onChange((what) => {
      if (what === 'navigated') this.#moved();
      else if (what === 'load failed') this.error = notLoaded;
      else if (what === 'gone') this.error = crashed;
      else this.#stateChanged();
      if (tab.state.gone === 'closed') parts.follower.onClosed(this);
      parts.follower.onChange(this);
    });
  }

  get opener(): string | undefined {
    return this.parts.opener;
  }

  /** Nothing brings this page back; the tab needs a new one. */
  get hasEnded(): boolean {
    return this.tab.state.gone === 'closed';
  }

  get isAlive(): boolean {
    return this.tab.state.gone === undefined;
  }

  /** A site made it itself, as many do an invoice: its address leads nowhere else. */
  get isSelfMade(): boolean {
    const { url } = this.tab.state;
    // An empty page has no opener that could have written it.
    return !/^https?:/.test(url) && (url !== 'about:blank' || this.opener !== undefined);
  }

  /** The person would miss it, though they don't see it. */
  get isBusy(): boolean {
    const { audible, developerTools } = this.tab.state;
    return this.isAlive && (audible || developerTools || this.controls.isMuted);
  }

  record(): Omit<WebTabRecord, 'id' | 'space'> {
    const { url, loading, back, forward, audible, focused, signIn } = this.tab.state;
    // A page that comes back has none until it has loaded.
    const title = this.tab.state.title || this.parts.history.titleOf(url);
    return {
      url,
      title,
      loading,
      back,
      forward,
      ...(focused && { focused }),
      ...(this.error !== undefined && { error: this.error }),
      ...(this.#icon?.data && { favicon: this.#icon.data }),
      ...(audible && { audible }),
      ...(signIn && this.isAlive && { signIn }),
      ...this.controls.record(),
    };
  }

  async load(address: string): Promise<void> {
    // The app's page asks for a new tab, and to see it, in any order.
    if (this.#wanted === address && this.tab.state.loading && this.error === undefined) return;
    this.#wanted = address;
    this.error = undefined;
    try {
      await this.tab.load(address);
    } catch {
      this.error = notLoaded;
      this.parts.follower.onChange(this);
    }
  }

  reload(hard = false): void {
    this.error = undefined;
    this.tab.reload(hard);
  }

  stand(where: Stand): void {
    const key = JSON.stringify(where);
    if (key === this.#stood) return;
    this.#stood = key;
    if ('at' in where) this.tab.place(where.at);
    else this.tab.park(where.paints, where.size);
  }

  /** Sites that have a dark look choose it by this. */
  setShade(shade: Shade): void {
    this.#shade = shade;
    const features = [{ name: 'prefers-color-scheme', value: shade }];
    void this.tab.devtools.call('Emulation.setEmulatedMedia', { features }).catch(() => {});
  }

  /** What it still says is not heard. */
  leave(): void {
    this.#stop();
    this.tab.close();
  }

  #moved(): void {
    this.error = undefined;
    const { url, title } = this.tab.state;
    if (!this.parts.isAgents) this.parts.history.visit(url, title);
    this.controls.moved();
    // A page that came back after a crash knows nothing of it.
    this.setShade(this.#shade);
    this.parts.follower.onMove(this);
  }

  #stateChanged(): void {
    const { url, title, loading } = this.tab.state;
    if (loading && !this.#wasLoading) this.error = undefined;
    this.#wasLoading = loading;
    const { history, isAgents } = this.parts;
    if (title && isAgents) history.nameAgents(url, title);
    else if (title) history.rename(url, title);
    void this.#readIcon();
  }

  async #readIcon(): Promise<void> {
    const { icons } = this.tab.state;
    const [address = ''] = icons;
    if (address === (this.#icon?.address ?? '')) return;
    const icon: { address: string; data?: string } = { address };
    this.#icon = icon;
    icon.data = await readIcon(this.tab.devtools, icons);
    if (icon.data && this.#icon === icon) this.parts.follower.onChange(this);
  }
}

/**
 * The page's icon as a data address. The page's own browser loads it, from where the page may: this process stands
 * nearer to the PC than a website does.
 */
export async function readIcon(devtools: Devtools, addresses: readonly string[]): Promise<string | undefined> {
  for (const address of addresses.slice(0, maxTried)) {
    if (/^data:image\//i.test(address)) {
      if (address.length <= 2 * maxBytes) return address;
      continue;
    }
    if (!/^https?:\/\//i.test(address)) continue;
    let icon: string | undefined;
    const loaded = loadIcon(devtools, address).then((data) => (icon = data));
    await waitAtMost(limitMs, loaded).catch(() => false);
    if (icon) return icon;
  }
  return undefined;
}

async function loadIcon(devtools: Devtools, url: string): Promise<string | undefined> {
  const { frameTree } = await devtools.call('Page.getFrameTree');
  const frameId = asText(asObject(asObject(frameTree).frame).id);
  const options = { disableCache: false, includeCredentials: false };
  const { resource } = await devtools.call('Network.loadNetworkResource', { frameId, url, options });
  const { success, httpStatusCode, stream, headers } = asObject(resource);
  const handle = asText(stream);
  if (!handle) return undefined;
  try {
    const type = typeOf(asObject(headers));
    if (success !== true || Number(httpStatusCode) >= 300 || !type.startsWith('image/')) return undefined;
    const bytes = await readStream(devtools, handle);
    return bytes && `data:${type};base64,${bytes.toString('base64')}`;
  } finally {
    void devtools.call('IO.close', { handle }).catch(() => {});
  }
}

async function readStream(devtools: Devtools, handle: string): Promise<Buffer | undefined> {
  const pieces: Buffer[] = [];
  for (let size = 0; size <= maxBytes; ) {
    const { data, base64Encoded, eof } = await devtools.call('IO.read', { handle, size: maxBytes + 1 });
    const piece = Buffer.from(asText(data), base64Encoded === true ? 'base64' : 'utf8');
    pieces.push(piece);
    size += piece.length;
    if (eof === true || piece.length === 0) return size > 0 && size <= maxBytes ? Buffer.concat(pieces) : undefined;
  }
  return undefined;
}

function typeOf(headers: Record<string, unknown>): string {
  const header = Object.entries(headers).find(([name]) => name.toLowerCase() === 'content-type')?.[1];
  const [type = ''] = asText(header).toLowerCase().split(/[;\n]/);
  return /^image\/[\w.+-]+$/.test(type.trim()) ? type.trim() : '';
}
