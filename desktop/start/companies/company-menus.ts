import { errorText } from '../../../common/errors.ts';
import type { CompanyView } from '../../../common/records/company.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { MenuEntry } from '../../platform/services.ts';

interface CompanyMenusOptions {
  list(): Promise<{ companies: CompanyView[] }>;
  open(company: string | null): Promise<void>;
  setTray(entries: MenuEntry[]): void;
  /** The window's title names the company once there are several. */
  onSeveral(): void;
  log(line: string): void;
}

const refreshMs = 30 * secondMs;

/** Lists the companies of this PC in the tray's menu, where there are several. */
export class CompanyMenus {
  #running?: Promise<void>;
  #again = false;
  #begunAt = Number.NEGATIVE_INFINITY;
  #shown = '[]';

  constructor(private readonly options: CompanyMenusOptions) {}

  refresh(): Promise<void> {
    if (this.#running) {
      this.#again = true;
      return this.#running;
    }
    this.#running = this.#refresh().finally(() => {
      this.#running = undefined;
      if (!this.#again) return;
      this.#again = false;
      void this.refresh();
    });
    return this.#running;
  }

  focused(): void {
    if (Date.now() - this.#begunAt >= refreshMs) void this.refresh();
  }

  async #refresh(): Promise<void> {
    const { list, open, setTray, onSeveral, log } = this.options;
    this.#begunAt = Date.now();
    let companies: CompanyView[];
    try {
      ({ companies } = await list());
    } catch (error) {
      log(`company menus: list not read: ${errorText(error)}`);
      return;
    }
    const entries = companies.length > 1 ? companies.map(({ id, label, current }) => ({ id, label, current })) : [];
    const text = JSON.stringify(entries);
    if (text === this.#shown) return;
    this.#shown = text;
    onSeveral();
    const failed = (error: unknown) => log(`company menus: could not start a company: ${errorText(error)}`);
    setTray(
      entries.map(({ id, label, current }) => ({
        label,
        checked: current,
        run: () => void open(id).catch(failed),
      })),
    );
  }
}
