import { errorText } from '../../common/errors.ts';
import type { Theme } from '../../common/settings/choices.ts';
import { type Clock, systemClock } from '../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../common/time/timers.ts';
import type { DesktopServices } from '../platform/services.ts';
import type { Rectangle, Shell, ShellPage, ShellWindow, WindowOptions } from '../platform/shell.ts';
import type { WindowChannel } from './channels/window-channel.ts';
import { CrashCounter } from './state/crash-counter.ts';
import { isLost, minimumSize, placeWindow } from './state/place-window.ts';
import { VoiceKeeper } from './state/voice-keeper.ts';
import type { WindowState } from './state/window-state.ts';
import { buttonsLook, type HeaderLayout, type Shade, windowGround } from './title-bar.ts';
import { mayOpen, outsideAddress, pageAddress } from './where-to.ts';

interface MainWindowOptions {
  openWindow: Shell['openWindow'];
  services: Pick<DesktopServices, 'dialogs' | 'screens' | 'theme'>;
  title(): string;
  page: Pick<WindowOptions, 'icon' | 'desktopApi' | 'serve' | 'developerTools'>;
  channel: WindowChannel;
  /** Something beside the window shows now that a call goes on in it. */
  showsCalls(): boolean;
  state: WindowState;
  saveState(state: WindowState): void;
  openOutside(address: string): Promise<void>;
  /** A window whose page is to be served, before it loads. */
  onOpen(window: ShellWindow): void;
  /** The person pressed its close button. Not called again until this has ended. */
  closeAsked(): Promise<void>;
  /** Others than the person need it: it stays, out of sight, until they have done. */
  isNeeded(): Promise<boolean>;
  onFocus(): void;
  /** It has crashed, or the window is closed. */
  onPageGone(): void;
  /** Told more often than it changes. */
  onShade?(shade: Shade): void;
  log(line: string): void;
  clock?: Clock;
  timers?: Timers;
}

const saveAfterMs = secondMs;
const saveMs = 3 * secondMs;
/** A page that is not there after so long does not come any more. */
const stuckMs = 15 * secondMs;
const smallestScreen: Rectangle = { x: 0, y: 0, width: 1280, height: 720 };

/** The app's one window. It comes and goes, and the app stays. */
export class MainWindow {
  readonly #clock: Clock;
  readonly #timers: Timers;
  readonly #crashes = new CrashCounter();
  readonly #voice = new VoiceKeeper();
  #state: WindowState;
  #window?: ShellWindow;
  #opening?: Promise<void>;
  #closeAsked?: Promise<void>;
  #saveTimer: unknown;
  #closeTimer: unknown;
  #dim = false;
  #layout: HeaderLayout = 'columns';
  /** It was opened out of sight, and was maximized when it was last seen. */
  #maximizeOnShow = false;
  #pageCrashed = false;
  #lastLoad = 0;
  #loadingSince?: number;
  /** We close it ourselves. */
  #closing = false;

  constructor(private readonly options: MainWindowOptions) {
    this.#clock = options.clock ?? systemClock;
    this.#timers = options.timers ?? unrefTimers;
    this.#state = options.state;
    options.services.theme?.onChange(() => this.#recolor());
  }

  get page(): ShellPage | undefined {
    return this.#window?.page;
  }

  get isShown(): boolean {
    const { shown = false, minimized = false } = this.#window?.state ?? {};
    return shown && !minimized;
  }

  get isFocused(): boolean {
    return this.isShown && (this.#window?.state.focused ?? false);
  }

  async show(): Promise<void> {
    const isNew = !this.#window;
    await this.load();
    const window = this.#window;
    if (!window) return;
    if (this.#pageCrashed) {
      this.#crashes.reset();
      await this.#loadPage(window, 'reload');
    } else if (this.#isStuck) void this.#loadPage(window, 'reload');
    this.#voice.shown();
    if (this.#maximizeOnShow) window.maximize();
    this.#maximizeOnShow = false;
    if (!isNew && !window.state.maximized) {
      const place = await this.#place(window.normalBounds);
      if (isLost(window.normalBounds, place)) window.move(place);
    }
    if (window.state.minimized) window.restore();
    if (!window.state.shown) window.show();
    window.focus();
    if (isNew) this.#recolor();
  }

  /** Opens the window out of sight when there is none: its page runs, for a call perhaps. */
  load(): Promise<void> {
    if (this.#window) return Promise.resolve();
    this.#opening ??= this.#open().finally(() => (this.#opening = undefined));
    return this.#opening;
  }

  toggleDeveloperTools(): void {
    if (this.options.page.developerTools) this.page?.toggleDeveloperTools();
  }

  setTitle(title: string): void {
    this.#window?.setTitle(title);
  }

  setVoiceLive(live: boolean): void {
    this.#window?.page.setThrottled?.(!live);
    if (this.#voice.setLive(live)) void this.close();
  }

  /** The app ends: from now on a window that closes is closed. */
  letGo(): void {
    this.#closing = true;
    this.#voice.letGo();
  }

  applyTheme(theme: Theme): void {
    if (theme !== this.#state.theme) this.#save({ theme });
    this.#recolor();
  }

  setTitleBarDim(dim: boolean): void {
    if (dim === this.#dim) return;
    this.#dim = dim;
    this.#recolor();
  }

  setTitleBarLayout(layout: HeaderLayout): void {
    if (layout === this.#layout) return;
    this.#layout = layout;
    this.#recolor();
  }

  get knowsClosingQuits(): boolean {
    return this.#state.knowsClosingQuits === true;
  }

  noteClosingQuits(): void {
    this.#save({ knowsClosingQuits: true });
  }

  /** For others than the person, who may have closed it. */
  async loadForOthers(): Promise<void> {
    if (this.#window) return;
    await this.load();
    this.#closeLater();
  }

  /** A live call goes on, and a page that could not save everything is kept out of sight. */
  async close(): Promise<void> {
    const window = this.#window;
    if (!window) return;
    this.#notePlace();
    const answer = this.#voice.closeAsked();
    if (answer === 'keep' && !this.options.showsCalls()) return window.minimize();
    window.hide();
    const isSaved = answer === 'close' && (await this.options.channel.prepareRestart(saveMs));
    // The person may have brought it back meanwhile.
    if (!isSaved || window.state.shown) return;
    if (await this.options.isNeeded()) return this.#closeLater();
    if (window.state.shown || window.state.destroyed) return;
    this.#closing = true;
    this.#crashes.reset();
    window.destroy();
  }

  /** The person would not know that their microphone is open: where nothing else shows a call, its window is in the task bar. */
  keepCallsInSight(): void {
    const window = this.#window;
    if (!window || window.state.shown || !this.#voice.keeps || this.options.showsCalls()) return;
    window.show();
    window.minimize();
  }

  #closeLater(): void {
    this.#timers.clear(this.#closeTimer);
    this.#closeTimer = this.#timers.set(() => {
      if (this.#window?.state.shown === false) void this.close();
    }, minuteMs);
  }

  async #open(): Promise<void> {
    const { options } = this;
    const { openWindow, page, channel } = options;
    const bounds = await this.#place();
    const window = await openWindow({
      ...page,
      title: options.title(),
      bounds,
      minimum: minimumSize,
      background: windowGround(this.#shade),
      mayOpen,
      refused: (address) => this.#openOutside(address),
    });
    this.#window = window;
    this.#dim = false;
    this.#layout = 'columns';
    this.#pageCrashed = false;
    this.#closing = false;
    this.#maximizeOnShow = this.#state.maximized;
    this.#follow(window);
    channel.attach(window.page);
    options.onOpen(window);
    this.#recolor();
    // The window is shown while its page loads.
    void this.#loadPage(window, 'load');
  }

  #follow(window: ShellWindow): void {
    const { channel } = this.options;
    const { page } = window;
    page.onLoad((what) => {
      if (what === 'done') {
        this.#loadingSince = undefined;
        return channel.finishedLoading();
      }
      channel.loading();
      this.setTitleBarDim(false);
    });
    page.onGone((reason) => this.#crashed(window, reason));
    window.onCloseAsked(() => {
      this.#closeAsked ??= this.options.closeAsked().finally(() => (this.#closeAsked = undefined));
    });
    window.onChange((what) => {
      if (what === 'focus') {
        if (window.state.shown && !window.state.minimized) this.#voice.shown();
        this.options.onFocus();
      } else if (what === 'move' || what === 'resize') this.#savePlaceSoon();
      else if (what === 'destroyed') this.#closed(window);
    });
  }

  #closed(window: ShellWindow): void {
    if (window !== this.#window) return;
    this.#window = undefined;
    this.#timers.clear(this.#saveTimer);
    this.#voice.setLive(false);
    this.options.channel.detach();
    this.options.onPageGone();
    if (!this.#closing) this.#reopen();
  }

  /** The browser that showed the window has ended by itself. */
  #reopen(): void {
    const answer = this.#crashes.gone('browser ended', this.#clock.now());
    this.options.log(`window gone: ${answer.kind === 'reload' ? 'opened again' : 'closed'}`);
    if (answer.kind === 'reload') this.#timers.set(() => void this.show().catch(() => {}), answer.afterMs);
  }

  async #loadPage(window: ShellWindow, how: 'load' | 'reload'): Promise<void> {
    const load = ++this.#lastLoad;
    this.#loadingSince = this.#clock.now();
    this.#pageCrashed = false;
    try {
      await window.page.load(pageAddress);
    } catch (error) {
      if (window.state.destroyed) return;
      this.options.log(`window ${how} failed: ${errorText(error)}`);
      // The window would stay empty.
      if (load === this.#lastLoad) this.#crashed(window, 'not loaded');
    }
  }

  #crashed(window: ShellWindow, reason: string): void {
    this.#pageCrashed = true;
    this.options.channel.loading();
    this.options.onPageGone();
    const closes = this.#voice.setLive(false);
    const answer = this.#crashes.gone(reason, this.#clock.now());
    if (answer.kind === 'ignore') return;
    const next = answer.kind === 'stop' ? `stopped (${answer.why})` : 'reload';
    this.options.log(`renderer gone (${reason}): ${next}`);
    if (closes) void this.close();
    else if (answer.kind === 'stop') void this.#askAfterCrashes(window, answer.why);
    else {
      this.#timers.set(() => {
        if (!window.state.destroyed && this.#pageCrashed) void this.#loadPage(window, 'reload');
      }, answer.afterMs);
    }
  }

  async #askAfterCrashes(window: ShellWindow, why: string): Promise<void> {
    const detail =
      why === 'blocked'
        ? "The system blocked the window's code, so it cannot be shown. Agents keep working in the background. Reinstalling the app may help."
        : 'It stopped several times in a minute. Agents keep working in the background.';
    const question = { title: this.options.title(), message: 'The window stopped working', detail };
    try {
      const buttons = ['Try again', 'Close window'];
      const answer = await this.options.services.dialogs.ask({ ...question, buttons, cancel: 1 });
      if (window.state.destroyed) return;
      if (answer !== 0) return this.close();
      this.#crashes.reset();
      await this.#loadPage(window, 'reload');
    } catch (error) {
      this.options.log(`crash dialog failed: ${errorText(error)}`);
    }
  }

  /** Where the window belongs: its screen may have been unplugged. */
  async #place(bounds = this.#state.bounds): Promise<Rectangle> {
    const screens = await this.options.services.screens?.list().catch(() => []);
    const areas = (screens ?? []).map(({ workArea }) => workArea);
    const primary = screens?.find((screen) => screen.primary)?.workArea ?? areas[0] ?? smallestScreen;
    // Without a list of the screens, the place it had is the best guess.
    return placeWindow(bounds, primary, areas.length > 0 ? areas : bounds ? [bounds] : []);
  }

  #savePlaceSoon(): void {
    this.#timers.clear(this.#saveTimer);
    this.#saveTimer = this.#timers.set(() => this.#notePlace(), saveAfterMs);
  }

  #notePlace(): void {
    const window = this.#window;
    if (!window) return;
    this.#timers.clear(this.#saveTimer);
    this.#save({ bounds: window.normalBounds, maximized: window.state.maximized || this.#maximizeOnShow });
  }

  #save(changes: Partial<WindowState>): void {
    this.#state = { ...this.#state, ...changes };
    try {
      this.options.saveState(this.#state);
    } catch (error) {
      this.options.log(`window state not saved: ${errorText(error)}`);
    }
  }

  get #shade(): Shade {
    const { theme = 'system' } = this.#state;
    if (theme !== 'system') return theme;
    return this.options.services.theme?.isDark() ? 'dark' : 'light';
  }

  #recolor(): void {
    const shade = this.#shade;
    this.#window?.setBackground(windowGround(shade));
    this.#window?.setButtons?.(buttonsLook({ shade, dim: this.#dim, layout: this.#layout }));
    this.options.onShade?.(shade);
  }

  get #isStuck(): boolean {
    return this.#loadingSince !== undefined && this.#clock.now() - this.#loadingSince > stuckMs;
  }

  #openOutside(address: string): void {
    const outside = outsideAddress(address);
    if (outside) void this.options.openOutside(outside).catch(() => {});
  }
}
