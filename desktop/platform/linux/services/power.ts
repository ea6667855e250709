import { spawnProcess } from '../../../../machine/processes/spawn-process.ts';
import type { Power } from '../../services.ts';
import { type Bus, type BusObject, entryOf } from './bus.ts';
import type { Programs } from './programs.ts';

type Listener = Parameters<Power['onEvent']>[0];
type Event = Parameters<Listener>[0];

const login = 'org.freedesktop.login1';
const properties = 'org.freedesktop.DBus.Properties';
const manager: BusObject = { name: login, path: '/org/freedesktop/login1', interface: `${login}.Manager` };
const battery: BusObject = {
  name: 'org.freedesktop.UPower',
  path: '/org/freedesktop/UPower',
  interface: 'org.freedesktop.UPower',
};

/** Sleep, lock, shutdown and battery, as the system tells of them. */
export class LinuxPower implements Power {
  readonly #listeners = new Set<Listener>();
  #onBattery = false;
  keepAwake?: (reason: string) => () => void;

  static async open(
    bus: Pick<Bus, 'call' | 'has' | 'listen' | 'property'> | undefined,
    programs: Programs,
    env: NodeJS.ProcessEnv,
  ): Promise<LinuxPower> {
    const power = new LinuxPower();
    if (!bus) return power;
    await power.#listen(bus);
    if (!(await bus.has(login))) return power;
    // It may have to start first, and the app's window waits for all this.
    void power.#listenToSession(bus).catch(() => {});
    const inhibit = programs.find('systemd-inhibit');
    if (inhibit) power.keepAwake = (reason) => holdAwake(inhibit, reason, env);
    return power;
  }

  /** The PC may be on its battery since before anybody listened. */
  onEvent(listener: Listener): () => void {
    this.#listeners.add(listener);
    if (this.#onBattery) listener('battery');
    return () => void this.#listeners.delete(listener);
  }

  async #listen(bus: Pick<Bus, 'listen' | 'property'>): Promise<void> {
    await bus.listen(manager, (member, [begins]) => {
      if (member === 'PrepareForSleep') this.#tell(begins ? 'suspend' : 'resume');
      if (member === 'PrepareForShutdown' && begins) this.#tell('shutdown');
    });
    await bus.listen({ ...battery, interface: properties }, (_, [, changed]) =>
      this.#runsOn(entryOf(changed, 'OnBattery')),
    );
    // As below: it may have to start first.
    void bus.property(battery, 'OnBattery').then(
      (onBattery) => this.#runsOn(onBattery),
      () => {},
    );
  }

  #runsOn(onBattery: unknown): void {
    if (typeof onBattery !== 'boolean' || onBattery === this.#onBattery) return;
    this.#onBattery = onBattery;
    this.#tell(onBattery ? 'battery' : 'ac');
  }

  async #listenToSession(bus: Pick<Bus, 'call' | 'listen'>): Promise<void> {
    const [session] = await bus.call(manager, 'GetSession', 's', 'auto').catch(() => []);
    if (typeof session !== 'string') return;
    await bus.listen({ name: login, path: session, interface: properties }, (_, [, changed]) => {
      const locked = entryOf(changed, 'LockedHint');
      if (locked !== undefined) this.#tell(locked ? 'lock' : 'unlock');
    });
  }

  #tell(event: Event): void {
    for (const listener of [...this.#listeners]) listener(event);
  }
}

/** The hold lasts as long as `cat` has something to wait for: should this process die, it ends too. */
function holdAwake(program: string, reason: string, env: NodeJS.ProcessEnv): () => void {
  const what = ['--what=sleep:idle', '--who=Tamsel', `--why=${reason || 'Agents are working'}`, '--mode=block'];
  const child = spawnProcess(program, [...what, 'cat'], { env, stdio: ['pipe', 'ignore', 'ignore'] });
  child.on('error', () => {});
  child.stdin?.on('error', () => {});
  return () => child.stdin?.end();
}
