import { Variant } from '@jellybrick/dbus-next';
import { attempt } from '../../../../../common/attempt.ts';
import { errorText } from '../../../../../common/errors.ts';
import type { MenuEntry, Tray } from '../../../services.ts';
import type { Bus, BusObject } from '../bus.ts';
import { TrayMenu } from './tray-menu.ts';
import { type TrayPicture, trayPictures } from './tray-pictures.ts';

const path = '/StatusNotifierItem';
const item = 'org.kde.StatusNotifierItem';
const watcher: BusObject = {
  name: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
};

/** An icon in the desktop's panel. It comes back when the panel starts anew. */
export class LinuxTray implements Tray {
  readonly #name = `${item}-${process.pid}-1`;
  readonly #menu: TrayMenu;
  #pictures: TrayPicture[] = [];
  #text = 'Tamsel';
  #isShown = false;
  #onClick = () => {};

  constructor(
    private readonly bus: Bus,
    private readonly log: (line: string) => void,
  ) {
    this.#menu = new TrayMenu(bus);
    const text = (read: () => string) => () => new Variant('s', read());
    bus.offer(path, item, {
      properties: {
        Category: text(() => 'ApplicationStatus'),
        Id: text(() => 'tamsel'),
        Title: text(() => this.#text),
        Status: text(() => 'Active'),
        IconName: text(() => ''),
        IconPixmap: () => new Variant('a(iiay)', this.#pictures),
        ToolTip: () => new Variant('(sa(iiay)ss)', ['', [], this.#text, '']),
        ItemIsMenu: () => new Variant('b', false),
        Menu: () => new Variant('o', this.#menu.path),
      },
      methods: {
        Activate: () => {
          attempt(this.#onClick);
          return undefined;
        },
        SecondaryActivate: () => undefined,
        ContextMenu: () => undefined,
        Scroll: () => undefined,
      },
    });
  }

  show(icon: string, onClick: () => void): void {
    this.#onClick = onClick;
    this.#isShown = true;
    this.#appear(icon).catch((error) => this.log(`no tray icon: ${errorText(error)}`));
  }

  setText(text: string): void {
    this.#text = text;
    for (const changed of ['NewTitle', 'NewToolTip']) this.bus.tell(path, item, changed);
  }

  setMenu(entries: MenuEntry[]): void {
    this.#menu.set(entries);
  }

  hide(): void {
    this.#isShown = false;
    void this.bus.leaveName(this.#name).catch(() => {});
  }

  async isSeen(): Promise<boolean> {
    if (!this.#isShown || !(await this.bus.has(watcher.name))) return false;
    return (await this.bus.property(watcher, 'IsStatusNotifierHostRegistered')) === true;
  }

  async #appear(icon: string): Promise<void> {
    this.#pictures = await trayPictures(icon);
    await this.bus.takeName(this.#name);
    await this.bus.onArrival(watcher.name, () => void this.#register().catch(() => {}));
    if (await this.bus.has(watcher.name)) await this.#register();
  }

  async #register(): Promise<void> {
    if (this.#isShown) await this.bus.call(watcher, 'RegisterStatusNotifierItem', 's', this.#name);
  }
}
