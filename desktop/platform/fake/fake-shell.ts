import type { DesktopServices } from '../services.ts';
import type { RuntimeChild, Shell, ShellWindow, WindowOptions, Workshop } from '../shell.ts';
import type { WebTabsOptions } from '../web-tabs.ts';
import { FakeRuntimeChild } from './fake-runtime-child.ts';
import { FakeWebTabs } from './fake-web-tabs.ts';

interface FakeShellOptions {
  services: DesktopServices;
  openWindow(options: WindowOptions): ShellWindow;
}

/** A platform without a screen, a browser or a runtime. */
export class FakeShell implements Shell {
  readonly platform = 'linux';
  readonly services: DesktopServices;
  /** Of each window, the browser of its websites. */
  readonly websites: FakeWebTabs[] = [];
  readonly runtimes: FakeRuntimeChild[] = [];
  isClosed = false;

  constructor(private readonly options: FakeShellOptions) {
    this.services = options.services;
  }

  async openWindow(options: WindowOptions): Promise<ShellWindow> {
    return this.options.openWindow(options);
  }

  webTabs(_window: ShellWindow, options: WebTabsOptions): FakeWebTabs {
    const websites = new FakeWebTabs(options);
    this.websites.push(websites);
    return websites;
  }

  openWorkshop(): Promise<Workshop> {
    return Promise.reject(new Error('There is no browser here.'));
  }

  startRuntime(): RuntimeChild {
    const runtime = new FakeRuntimeChild();
    this.runtimes.push(runtime);
    return runtime;
  }

  async close(): Promise<void> {
    this.isClosed = true;
  }
}
