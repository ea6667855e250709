import type { WebTabRecord } from '../../../common/desktop/web-tab-record.ts';
import type { WebTab } from '../../platform/web-tabs.ts';
import { type SiteZoom, zoomStep } from '../past/site-zoom.ts';

const maxFindText = 500;

/** What the person sets on a page: its zoom, its sound, what they look for in it. */
export class PageControls {
  isPicking = false;
  isMuted = false;
  #found?: { matches: number; active: number };
  #findText = '';
  #lastFind = 0;
  #zoom = 100;

  constructor(
    private readonly tab: WebTab,
    private readonly siteZoom: SiteZoom,
  ) {}

  record(): Pick<WebTabRecord, 'muted' | 'zoom' | 'find' | 'picking'> {
    return {
      ...(this.isMuted && { muted: true }),
      ...(this.#zoom !== 100 && { zoom: this.#zoom }),
      ...(this.#found && { find: this.#found }),
      ...(this.isPicking && { picking: true }),
    };
  }

  moved(): void {
    if (this.#found) this.#found = { matches: 0, active: 0 };
    const wanted = this.siteZoom.of(this.tab.state.url);
    if (wanted !== this.#zoom) this.#setZoom(wanted);
  }

  zoomBy(step: 1 | -1 | 0): void {
    this.#setZoom(zoomStep(this.#zoom, step));
    this.siteZoom.set(this.tab.state.url, this.#zoom);
  }

  /** The person did it in the page itself. */
  wasZoomed(factor: number): void {
    this.#zoom = Math.round(100 * factor);
    this.siteZoom.set(this.tab.state.url, this.#zoom);
  }

  toggleSound(): void {
    this.isMuted = !this.isMuted;
    this.tab.setMuted(this.isMuted);
  }

  async find(typed: string, { next = false, forward = true }: { next?: boolean; forward?: boolean }): Promise<void> {
    const text = typed.slice(0, maxFindText);
    if (!text) {
      this.stopFind();
      this.#found = { matches: 0, active: 0 };
      return;
    }
    const find = ++this.#lastFind;
    const goesOn = next && text === this.#findText;
    this.#findText = text;
    const found = await this.tab.find(text, { next: goesOn, forward });
    // A later word may have been found before.
    if (find === this.#lastFind) this.#found = found;
  }

  stopFind(): void {
    this.#lastFind++;
    this.#findText = '';
    this.#found = undefined;
    this.tab.stopFind();
  }

  #setZoom(percent: number): void {
    this.#zoom = percent;
    this.tab.setZoom(percent / 100);
  }
}
