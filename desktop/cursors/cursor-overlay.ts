import { errorText } from '../../common/errors.ts';
import type { OverlayWindow, Shell } from '../platform/shell.ts';
import { type CursorPage, cursorPageAddress } from './cursor-page.ts';

const mostWaiting = 8;

type OpenOverlay = NonNullable<Shell['openOverlay']>;

/** Agents' pointers over one screen. */
export class CursorOverlay {
  #window?: OverlayWindow;
  /** What its page is to do once it is there. */
  #waiting: string[] = [];
  #isShown = true;
  #isClosed = false;

  constructor(
    open: OpenOverlay,
    place: Pick<Parameters<OpenOverlay>[0], 'area' | 'scale'>,
    log: (line: string) => void,
  ) {
    open({ ...place, address: cursorPageAddress() }).then(
      (window) => this.#begin(window),
      (error) => log(`screen cursor page not loaded: ${errorText(error) || 'error'}`),
    );
  }

  run<Name extends keyof CursorPage>(name: Name, ...given: Parameters<CursorPage[Name]>): void {
    const script = `${name}(${given.map((one) => JSON.stringify(one)).join()})`;
    if (!this.#isShown) this.#window?.show();
    this.#isShown = true;
    if (this.#window) this.#window.run(script).catch(() => {});
    else this.#waiting = [...this.#waiting, script].slice(-mostWaiting);
  }

  hide(): void {
    this.#isShown = false;
    this.#window?.hide();
  }

  close(): void {
    this.#isClosed = true;
    this.#window?.destroy();
  }

  #begin(window: OverlayWindow): void {
    if (this.#isClosed) {
      window.destroy();
      return;
    }
    this.#window = window;
    if (this.#isShown) window.show();
    for (const script of this.#waiting) window.run(script).catch(() => {});
    this.#waiting = [];
  }
}
