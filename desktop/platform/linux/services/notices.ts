import { Variant } from '@jellybrick/dbus-next';
import type { Notices } from '../../services.ts';
import type { Bus, BusObject } from './bus.ts';

const place: BusObject = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};

type Notice = Parameters<Notices['show']>[0];
type Done = Parameters<Notices['show']>[1];

export class LinuxNotices implements Notices {
  /** Those on the screen, by the numbers that they got there. */
  readonly #shown = new Map<unknown, Done>();

  static async open(bus: Bus, icon: string): Promise<LinuxNotices> {
    const notices = new LinuxNotices(bus, icon);
    await bus.listen(place, (member, [id]) => notices.#hear(member, id));
    return notices;
  }

  private constructor(
    private readonly bus: Bus,
    private readonly icon: string,
  ) {}

  show(notice: Notice, done: Done): { close(): void } {
    const id = this.#send(notice);
    id.then(
      (given) => this.#shown.set(given, done),
      () => done(false),
    );
    const close = async () => this.bus.call(place, 'CloseNotification', 'u', await id);
    return { close: () => void close().catch(() => {}) };
  }

  async #send({ title, body, silent }: Notice): Promise<unknown> {
    const [can] = await this.bus.call(place, 'GetCapabilities');
    const readsMarkup = Array.isArray(can) && can.includes('body-markup');
    const text = readsMarkup ? body.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;') : body;
    const sound = silent
      ? { 'suppress-sound': new Variant('b', true) }
      : { 'sound-name': new Variant('s', 'message-new-instant') };
    const hints = { 'desktop-entry': new Variant('s', 'tamsel'), ...sound };
    const rest = [this.icon, title, text, ['default', 'Open'], hints, -1];
    const [id] = await this.bus.call(place, 'Notify', 'susssasa{sv}i', 'Tamsel', 0, ...rest);
    return id;
  }

  #hear(member: string, id: unknown): void {
    if (member !== 'ActionInvoked' && member !== 'NotificationClosed') return;
    const done = this.#shown.get(id);
    this.#shown.delete(id);
    done?.(member === 'ActionInvoked');
  }
}
