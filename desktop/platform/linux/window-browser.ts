import type { BrowserPipe } from '../chromium/browser-pipe.ts';
import { freeProfile } from '../chromium/free-profile.ts';
import { startChromium } from '../chromium/start-chromium.ts';
import { BrowserWindows } from '../x11/browser-windows.ts';
import { Desk } from '../x11/desk.ts';

interface Options {
  chromium: string;
  profile: string;
  display: string;
  env: NodeJS.ProcessEnv;
  /** What the window shows first. On pages of other sites the browser puts their address above them. */
  first?: string;
  args?: string[];
}

/** The browser that one window shows. Nothing takes longer to start, so it may come up before its window is known. */
export class WindowBrowser {
  static async start(options: Options): Promise<WindowBrowser> {
    const { chromium, profile, display, env, first = 'data:text/html,', args: more = [] } = options;
    const desk = await Desk.connect(display);
    const windows = new BrowserWindows(desk, () => pipe.pid);
    // From here on none of its windows is missed.
    await Promise.all([desk.settled(), freeProfile(profile)]);
    const args = [
      `--app=${first}`,
      '--ozone-platform=x11',
      '--block-new-web-contents',
      // The app asks in its own words; the browser would name an address that nobody knows.
      '--deny-permission-prompts',
      // The main one, without asking: whether a page may have it, `guardScreen` says.
      '--auto-select-screen-capture-source',
      ...more,
    ];
    const pipe = startChromium({ program: chromium, profile, env, args });
    return new WindowBrowser(desk, windows, pipe);
  }

  private constructor(
    readonly desk: Desk,
    readonly windows: BrowserWindows,
    readonly pipe: BrowserPipe,
  ) {}

  async close(): Promise<void> {
    this.windows.stop();
    await this.pipe.close();
    this.desk.close();
  }
}
