import { Variant } from '@jellybrick/dbus-next';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { Bus, type BusObject, plain, sessionAddress } from '../../platform/linux/services/bus.ts';
import { Refusal } from '../refusal.ts';

const launcher: BusObject = { name: 'org.a11y.Bus', path: '/org/a11y/bus', interface: 'org.a11y.Bus' };
const daemon: BusObject = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};
const registry: Ref = { name: 'org.a11y.atspi.Registry', path: '/org/a11y/atspi/accessible/root' };
const properties = 'org.freedesktop.DBus.Properties';
/** A program that hangs must not hold the others up. */
const answerMs = 800;
/** And is not asked again for as long. */
const silentMs = 2000;
const mostAsked = 64;

/** An element: the program's connection, and its path there. */
export interface Ref {
  name: string;
  path: string;
}

export type Facet =
  'Accessible' | 'Action' | 'Application' | 'Component' | 'EditableText' | 'Selection' | 'Table' | 'Text' | 'Value';

/** How programs describe their windows to those who don't see the screen. */
export class Accessibility {
  readonly #pids = new Map<string, Promise<number>>();
  readonly #silent = new Map<string, number>();
  readonly #waiting: (() => void)[] = [];
  #asked = 0;

  static async open(env: NodeJS.ProcessEnv): Promise<Accessibility> {
    const address = sessionAddress(env);
    const session = address && (await Bus.connect(address).catch(() => undefined));
    if (!session) throw missing();
    try {
      // Many programs describe nothing before somebody asks for it.
      const status = { ...launcher, interface: properties };
      const asked = session.call(status, 'Set', 'ssv', 'org.a11y.Status', 'IsEnabled', new Variant('b', true));
      await asked.catch(() => {});
      const [found] = await session.call(launcher, 'GetAddress').catch(() => []);
      if (typeof found !== 'string' || !found) throw missing();
      return new Accessibility(await Bus.connect(found));
    } finally {
      session.close();
    }
  }

  private constructor(private readonly bus: Bus) {}

  async ask(ref: Ref, facet: Facet, member: string, signature = '', ...body: unknown[]): Promise<unknown[]> {
    return this.#inTime({ ...ref, interface: `org.a11y.atspi.${facet}` }, member, signature, ...body);
  }

  async properties(ref: Ref, facet: Facet): Promise<unknown> {
    const [values] = await this.#inTime({ ...ref, interface: properties }, 'GetAll', 's', `org.a11y.atspi.${facet}`);
    return values;
  }

  async property(ref: Ref, facet: Facet, name: string): Promise<unknown> {
    const place = { ...ref, interface: properties };
    const [value] = await this.#inTime(place, 'Get', 'ss', `org.a11y.atspi.${facet}`, name);
    return plain(value);
  }

  async set(ref: Ref, facet: Facet, name: string, value: Variant): Promise<void> {
    await this.#inTime({ ...ref, interface: properties }, 'Set', 'ssv', `org.a11y.atspi.${facet}`, name, value);
  }

  programs(): Promise<Ref[]> {
    return this.children(registry);
  }

  async children(ref: Ref): Promise<Ref[]> {
    const [children] = await this.ask(ref, 'Accessible', 'GetChildren');
    return Array.isArray(children) ? children.map(toRef) : [];
  }

  pidOf({ name }: Pick<Ref, 'name'>): Promise<number> {
    const known = this.#pids.get(name);
    if (known) return known;
    const asked = this.bus.call(daemon, 'GetConnectionUnixProcessID', 's', name).then(([pid]) => Number(pid));
    this.#pids.set(name, asked);
    asked.catch(() => this.#pids.delete(name));
    return asked;
  }

  async #inTime(place: BusObject, member: string, signature: string, ...body: unknown[]): Promise<unknown[]> {
    // A program answers one after another: what waits here has its whole time still.
    if (this.#asked >= mostAsked) await new Promise<void>((resolve) => this.#waiting.push(resolve));
    this.#asked++;
    try {
      if (performance.now() < (this.#silent.get(place.name) ?? 0)) throw silence();
      const answer = this.bus.call(place, member, signature, ...body);
      if (await waitAtMost(answerMs, answer)) return await answer;
      this.#silent.set(place.name, performance.now() + silentMs);
      throw silence();
    } finally {
      this.#asked--;
      this.#waiting.shift()?.();
    }
  }
}

export function toRef(value: unknown): Ref {
  const [name, path] = Array.isArray(value) ? value : [];
  return { name: String(name), path: String(path) };
}

function missing(): Refusal {
  return new Refusal(
    'unavailable',
    "This desktop doesn't describe its windows: it needs the package at-spi2-core (the desktop accessibility stack).",
  );
}

function silence(): Refusal {
  return new Refusal('unavailable', 'The program does not answer.');
}
