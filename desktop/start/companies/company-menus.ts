import { errorText } from '../../../common/errors.ts';
import { companiesApart } from '../../../common/org/companies-apart.ts';
import type { CompanyView } from '../../../common/records/company.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { DesktopServices, JumpTask, MenuEntry } from '../../platform/services.ts';
import { windowsArgs } from '../windows-args.ts';

interface CompanyMenusOptions {
  list(): Promise<{ companies: CompanyView[] }>;
  open(company: string | null): Promise<void>;
  /** What starts a company. */
  command(company: string | null): { program: string; args: string[] };
  setTray(entries: MenuEntry[]): void;
  services: Pick<DesktopServices, 'jumpList' | 'dock'>;
  /** The window's title names the company once there are several. */
  onSeveral(): void;
  log(line: string): void;
}

interface Entry {
  id: string | null;
  title: string;
  current: boolean;
}

const refreshMs = 30 * secondMs;

/** Lists the companies of this PC where there are several: in the tray's menu, the dock's and the taskbar's. */
export class CompanyMenus {
  readonly #removed = new Set<string>();
  #running?: Promise<void>;
  #again = false;
  #begunAt = Number.NEGATIVE_INFINITY;
  #shown = '';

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
    const { list, setTray, services, onSeveral, log } = this.options;
    this.#begunAt = Date.now();
    let companies: CompanyView[];
    try {
      ({ companies } = await list());
    } catch (error) {
      log(`company menus: list not read: ${errorText(error)}`);
      return;
    }
    const entries = companies.length > 1 ? titled(companies) : [];
    const text = JSON.stringify(entries);
    if (text === this.#shown) return;
    this.#shown = text;
    try {
      onSeveral();
      const menu = entries.map((entry) => this.#menuEntry(entry));
      setTray(menu);
      services.dock?.setMenu(menu);
      await this.#setJumpList(entries);
    } catch (error) {
      log(`company menus: not set: ${errorText(error)}`);
    }
  }

  #menuEntry({ id, title, current }: Entry): MenuEntry {
    const { open, log } = this.options;
    const failed = (error: unknown) => log(`company menus: could not start a company: ${errorText(error)}`);
    return { label: title, checked: current, run: () => void open(id).catch(failed) };
  }

  /** Windows refuses a list with what the person has just taken out of it, and forgets that afterwards. */
  async #setJumpList(entries: Entry[]): Promise<void> {
    const { command, services, log } = this.options;
    const { jumpList } = services;
    if (!jumpList) return;
    const key = ({ program, args }: Pick<JumpTask, 'program' | 'args'>) => `${program}\n${args}`;
    for (const task of await jumpList.removed()) this.#removed.add(key(task));
    const tasks = entries
      .map(({ id, title }): JumpTask => {
        const { program, args } = command(id);
        const icon = { iconPath: program, iconIndex: 0 };
        return { title, description: `Open ${title}`, program, args: windowsArgs(args), ...icon };
      })
      .filter((task) => !this.#removed.has(key(task)));
    const result = await jumpList.set(tasks.length > 0 ? [{ name: 'Companies', tasks }] : []);
    if (result !== 'ok') log(`company menus: jump list not set (${result})`);
  }
}

function titled(companies: CompanyView[]): Entry[] {
  const titles = companiesApart(companies);
  return companies.map(({ id, label, current }, at) => ({ id, title: titles[at] ?? label, current }));
}
