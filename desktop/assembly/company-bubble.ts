import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type BubbleState, bubbleGestures } from '../../common/desktop/web-tab-record.ts';
import { errorText } from '../../common/errors.ts';
import { asObject, asText, isPlainObject } from '../../common/json.ts';
import { secondMs } from '../../common/time/durations.ts';
import { takeBubbleLock } from '../bubble/lock/bubble-lock.ts';
import { bubbleLockAddress } from '../bubble/lock/bubble-lock-address.ts';
import type { BubbleLock } from '../bubble/lock/lock-options.ts';
import type { Bubble, DueReminder } from '../bubble/model/bubble.ts';
import { startBubble } from '../bubble/start-bubble.ts';
import type { Shell } from '../platform/shell.ts';
import type { RuntimeClient } from '../runtime/runtime-client.ts';
import type { WindowChannel } from '../window/channels/window-channel.ts';
import type { MainWindow } from '../window/main-window.ts';
import type { ScreenCapture } from '../window/pictures/screen-capture.ts';
import type { Shade } from '../window/title-bar.ts';
import type { TrayIcon } from '../window/tray/tray-icon.ts';

interface Parts {
  shell: Shell;
  env: NodeJS.ProcessEnv;
  packaged: boolean;
  /** The company's data folder. */
  data: string;
  pageScripts: string;
  /** The first company of this PC. */
  isFirst: boolean;
  /** Its name, where this PC has others. */
  company(): string | undefined;
  rpc: Pick<RuntimeClient, 'call' | 'on' | 'subscribe'>;
  pictures: Pick<ScreenCapture, 'screenAt'>;
  channel: Pick<WindowChannel, 'send' | 'sendWhenLoaded'>;
  tray: Pick<TrayIcon, 'setBubble'>;
  /** Whether the person talks in the window. */
  inCall(now: boolean): void;
  window: () => Pick<MainWindow, 'show' | 'load' | 'isFocused' | 'keepCallsInSight'>;
  log(line: string): void;
}

const againMs = 2 * secondMs;

/** The floating bubble, which one company of the person shows. */
export class CompanyBubble {
  #bar?: Bubble;
  #close?: () => void;
  #lock?: BubbleLock;
  #again?: NodeJS.Timeout;
  #asked = false;
  /** Its browser takes seconds to start. The page makes room for it at once, or its header would jump then. */
  #isComing = false;
  #shade?: Shade;
  #isOtherInFront = false;
  #disposed = false;

  constructor(private readonly parts: Parts) {}

  get state(): BubbleState {
    const state = { available: this.#isComing || this.#bar !== undefined, out: this.#bar?.shown === true };
    return this.#isWayland ? { ...state, wayland: true } : state;
  }

  /** The person has not sent yet what they wrote or said there. */
  get holdsWork(): boolean {
    return this.#bar?.holdsWork === true;
  }

  /** Once the window is there, or the app has begun without one. */
  begin(): void {
    if (this.#asked || this.#disposed || !this.#isOffered) return;
    this.#asked = true;
    this.#take();
  }

  handle(gesture: unknown): void {
    const known = bubbleGestures.find((one) => one === gesture);
    if (!known) return;
    this.#bar?.handle(known).catch((error) => this.parts.log(`bubble not moved: ${errorText(error)}`));
  }

  /** What the window's page says of its call. */
  setCall(call: unknown): void {
    const { conversationId, title } = asObject(call);
    const isCall = isPlainObject(call) && asText(conversationId) !== '';
    this.parts.inCall(isCall);
    this.#bar?.setCall(isCall ? { conversationId: asText(conversationId), title: asText(title) } : null);
  }

  setDue(due: DueReminder | undefined): void {
    this.#bar?.setDue(due);
  }

  /** It steps aside while the person is in a window of the app. */
  windowChanged(): void {
    const { isFocused } = this.parts.window();
    this.#lock?.setInFront?.(isFocused);
    this.#bar?.setAppInFront(isFocused);
    this.#bar?.setOtherInFront(this.#isOtherInFront);
  }

  /** The company has another name, or is no longer the only one. */
  refresh(): void {
    this.#bar?.refresh();
  }

  setShade(shade: Shade): void {
    this.#shade = shade;
    this.#bar?.setShade(shade);
  }

  pageGone(): void {
    this.parts.inCall(false);
    this.#bar?.pageGone();
  }

  dispose(): void {
    this.#disposed = true;
    this.parts.inCall(false);
    clearTimeout(this.#again);
    this.#letGo();
    this.#lock?.dispose();
  }

  get #isOffered(): boolean {
    const { shell, env } = this.parts;
    // Tests have one only where they try it.
    const isWanted = !env.OSTREL_TEST_DATA || env.OSTREL_TEST_BUBBLE !== undefined;
    return shell.openFloating !== undefined && shell.services.screens !== undefined && isWanted && !this.#isWayland;
  }

  get #isWayland(): boolean {
    const { shell, env } = this.parts;
    return shell.platform === 'linux' && env.XDG_SESSION_TYPE === 'wayland';
  }

  #take(): void {
    const { env, shell, packaged, isFirst, log } = this.parts;
    const home = env.HOME || homedir();
    const address = bubbleLockAddress({ platform: shell.platform, home, product: 'Tamsel', packaged });
    const alone = () => {
      if (isFirst) this.#open().catch((error) => log(`bubble not opened: ${errorText(error)}`));
    };
    const onOtherInFront = (inFront: boolean) => {
      this.#isOtherInFront = inFront;
      this.windowChanged();
    };
    if (address)
      this.#lock = takeBubbleLock({ address, onOwn: () => this.#open(), onUnsupported: alone, onOtherInFront, log });
    else alone();
    this.windowChanged();
  }

  async #open(): Promise<void> {
    const { shell, data, pageScripts, company, rpc, pictures, channel, window, log } = this.parts;
    const { openFloating, services } = shell;
    if (this.#bar || this.#disposed || !openFloating || !services.screens) return;
    let isGone = false;
    this.#setComing(true);
    const opened = await startBubble({
      openFloating: openFloating.bind(shell),
      screens: services.screens,
      shortcuts: services.shortcuts,
      rpc,
      company,
      dataDir: data,
      script: () => readFileSync(join(pageScripts, 'bubble-page.js'), 'utf8'),
      shot: (at) => pictures.screenAt(at),
      appInFront: window().isFocused,
      open: (target) => {
        // A call goes on in a window that nobody has to see.
        const shown = target.call ? window().load() : window().show();
        shown.then(
          () => channel.sendWhenLoaded('app:navigate', target),
          (error) => log(`window not shown: ${errorText(error)}`),
        );
      },
      endCall: (chat) => channel.sendWhenLoaded('bubble:end-call', chat),
      shownChanged: (shown) => this.#tell(shown),
      onGone: () => {
        isGone = true;
        if (this.#bar) this.#lost();
      },
      log,
    }).catch((error) => {
      this.#setComing(false);
      throw error;
    });
    if (this.#disposed || isGone) {
      opened.close();
      this.#setComing(false);
    }
    if (this.#disposed) return;
    if (isGone) throw new Error('Its browser has ended.');
    this.#bar = opened.bar;
    this.#close = opened.close;
    this.#isComing = false;
    this.windowChanged();
    if (this.#shade) opened.bar.setShade(this.#shade);
    this.#tell(opened.bar.shown);
  }

  #setComing(isComing: boolean): void {
    this.#isComing = isComing;
    this.parts.channel.send('bubble:state', this.state);
  }

  #tell(shown: boolean): void {
    const { channel, tray } = this.parts;
    tray.setBubble({ shown, change: () => void this.#bar?.setHidden(this.#bar.shown) });
    channel.send('bubble:state', { available: true, out: shown });
    if (!shown) this.parts.window().keepCallsInSight();
  }

  /** Another company may show it at once, or this one a little later. */
  #lost(): void {
    this.parts.log('bubble lost: its browser has ended');
    this.#letGo();
    this.#lock?.dispose();
    this.#lock = undefined;
    this.#again = setTimeout(() => this.#take(), againMs).unref();
  }

  #letGo(): void {
    this.#close?.();
    this.#close = undefined;
    if (!this.#bar) return;
    this.#bar = undefined;
    this.parts.tray.setBubble(undefined);
    this.parts.channel.send('bubble:state', { available: false, out: false });
    this.parts.window().keepCallsInSight();
  }
}
