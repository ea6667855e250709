import type {
  AskedDocument,
  PressedKey,
  SignIn,
  WebPlace,
  WebTab,
  WebTabChange,
  WebTabState,
  WebTabs,
  WebTabsOptions,
} from '../web-tabs.ts';
import { FakeDevtools } from './fake-devtools.ts';

/** The browser of the person's websites, without a browser. */
export class FakeWebTabs implements WebTabs {
  readonly tabs: FakeWebTab[] = [];
  isClosed = false;
  hasForgotten = false;
  mayLoad?: (document: AskedDocument) => boolean;

  constructor(readonly options: Partial<WebTabsOptions> = {}) {}

  open(): FakeWebTab {
    const tab = new FakeWebTab();
    this.tabs.push(tab);
    return tab;
  }

  async close(): Promise<void> {
    this.isClosed = true;
    for (const tab of this.tabs) tab.close();
  }

  moveTo(): void {}

  async forgetPast(): Promise<void> {
    this.hasForgotten = true;
  }

  async holdDocuments(mayLoad?: (document: AskedDocument) => boolean): Promise<void> {
    this.mayLoad = mayLoad;
  }

  /** The page of `opener` opens another one. */
  popUp(opener: WebTab, url: string, asked: 'front' | 'behind' | 'window' = 'front'): FakeWebTab {
    const tab = this.open();
    tab.move({ url });
    this.options.onPopUp?.(tab, { opener, url, asked });
    return tab;
  }

  /** Whether the key was taken from the page. */
  press(tab: WebTab, key: string, held: Partial<PressedKey> = {}): boolean {
    const pressed: PressedKey = { key, ctrl: false, shift: false, alt: false, meta: false, phase: 'down', ...held };
    return this.options.onKey?.(tab, pressed) ?? false;
  }
}

/** A website that loads at once. */
export class FakeWebTab implements WebTab {
  readonly devtools = new FakeDevtools();
  state: WebTabState = {
    url: 'about:blank',
    title: '',
    loading: false,
    back: false,
    forward: false,
    audible: false,
    focused: false,
    shown: false,
    developerTools: false,
    icons: [],
  };
  /** What was asked of it, by name, in order. */
  readonly done: string[] = [];
  readonly loaded: string[] = [];
  at?: WebPlace;
  parked?: { paints: boolean; size?: { width: number; height: number } };
  /** The page asks before it closes, and the person stays. */
  asksToStay = false;
  zoom = 1;
  muted = false;
  found = { matches: 0, active: 0 };
  readonly #listeners = new Set<(what: WebTabChange) => void>();

  /** Its page changes, and tells. */
  move(change: Partial<WebTabState>, what: WebTabChange = 'state'): void {
    this.state = { ...this.state, ...change };
    for (const listener of [...this.#listeners]) listener(what);
  }

  onChange(listener: (what: WebTabChange) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  async load(url: string): Promise<void> {
    this.loaded.push(url);
    this.move({ url, gone: undefined }, 'navigated');
  }

  reload(hard = false): void {
    this.done.push(hard ? 'hard-reload' : 'reload');
    this.move({ gone: undefined }, 'navigated');
  }

  stop(): void {
    this.done.push('stop');
  }

  async opened(): Promise<void> {}

  async free(): Promise<void> {}

  signIn(given?: SignIn): void {
    this.done.push(given ? `sign in ${given.username}` : 'no sign-in');
    this.move({ signIn: undefined });
  }

  go(by: 1 | -1): void {
    this.done.push(by === 1 ? 'forward' : 'back');
  }

  place(at: WebPlace): void {
    this.at = at;
    this.parked = undefined;
    this.move({ shown: true });
  }

  park(paints: boolean, size?: { width: number; height: number }): void {
    this.parked = { paints, size };
    this.move({ shown: false, focused: false });
  }

  focus(): void {
    this.move({ focused: true });
  }

  setZoom(factor: number): void {
    this.zoom = factor;
  }

  setMuted(muted: boolean): void {
    this.muted = muted;
  }

  async find(): Promise<{ matches: number; active: number }> {
    return this.found;
  }

  stopFind(): void {
    this.done.push('stop-find');
  }

  async capture(): Promise<{ jpeg: Uint8Array; width: number; height: number }> {
    return { jpeg: new Uint8Array([0xff, 0xd8, 0xff]), width: 800, height: 600 };
  }

  toggleDeveloperTools(): void {
    this.move({ developerTools: !this.state.developerTools });
  }

  async leave(): Promise<boolean> {
    if (!this.asksToStay) this.close();
    return !this.asksToStay;
  }

  close(): void {
    if (this.state.gone !== 'closed') this.move({ gone: 'closed', shown: false }, 'gone');
  }
}
