import type { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import { Message, type MessageBus, MessageFlag, MessageType, sessionBus, Variant } from '@jellybrick/dbus-next';
import { attempt } from '../../../../common/attempt.ts';
import { errorText } from '../../../../common/errors.ts';
import { isPlainObject } from '../../../../common/json.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';

/** Where a program offers something on a bus. */
export interface BusObject {
  name: string;
  path: string;
  interface: string;
}

type Listener = (member: string, body: unknown[]) => void;

/** What this process offers there. A method answers with a signature and its values, or with nothing. */
export interface Offer {
  properties: Record<string, () => Variant>;
  methods: Record<string, (...args: unknown[]) => [signature: string, ...values: unknown[]] | undefined>;
}

const answerMs = 20 * secondMs;
const properties = 'org.freedesktop.DBus.Properties';
const daemon: BusObject = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

/** Where the programs of a desktop, or of the whole system, call each other. */
export class Bus {
  readonly #listeners = new Set<(message: Message) => void>();
  /** Which connection has a name that is listened to. */
  readonly #owners = new Map<string, unknown>([[daemon.name, daemon.name]]);
  readonly #followed = new Map<string, Promise<void>>();

  static async connect(address: string): Promise<Bus> {
    const connection = sessionBus({ busAddress: address });
    const events: EventEmitter = connection;
    await new Promise<void>((resolve, reject) => {
      events.on('connect', resolve);
      // Heard for good: an unheard one would end the process.
      events.on('error', reject);
    });
    return new Bus(connection);
  }

  private constructor(private readonly connection: MessageBus) {
    connection.on('message', (message) => {
      if (message.type !== MessageType.SIGNAL) return;
      // Whoever waits for an answer that came before this one goes on first.
      setImmediate(() => this.#listeners.forEach((listener) => void listener(message)));
    });
  }

  /** What this process is called there. */
  get id(): string {
    return this.connection.name ?? '';
  }

  async call(place: BusObject, member: string, signature = '', ...body: unknown[]): Promise<unknown[]> {
    const { name: destination, path } = place;
    const call = new Message({ destination, path, interface: place.interface, member, signature, body });
    const answer = this.connection.call(call);
    if (!(await waitAtMost(answerMs, answer))) throw new Error(`${destination} does not answer.`);
    return (await answer)?.body ?? [];
  }

  async property(place: BusObject, name: string): Promise<unknown> {
    const [value] = await this.call({ ...place, interface: properties }, 'Get', 'ss', place.interface, name);
    return plain(value);
  }

  /** Hears the owner of the name alone: anybody may send this process a signal. `first`: only what begins with this text. */
  async listen(place: BusObject, listener: Listener, first?: string): Promise<() => void> {
    const { name, path } = place;
    const hear = (message: Message) => {
      if (message.path !== path || message.interface !== place.interface) return;
      if (message.sender !== this.#owners.get(name)) return;
      if (first === undefined || message.body[0] === first) listener(message.member, message.body);
    };
    const begins = first === undefined ? '' : `,arg0='${first}'`;
    const rule = `type='signal',sender='${name}',path='${path}',interface='${place.interface}'${begins}`;
    await this.#follow(name);
    this.#listeners.add(hear);
    await this.call(daemon, 'AddMatch', 's', rule);
    return () => {
      this.#listeners.delete(hear);
      void this.call(daemon, 'RemoveMatch', 's', rule).catch(() => {});
    };
  }

  async #follow(name: string): Promise<void> {
    if (name === daemon.name) return;
    const follow = async () => {
      const tell = (member: string, [, , owner]: unknown[]) =>
        void (member === 'NameOwnerChanged' && this.#owners.set(name, owner));
      await this.listen(daemon, tell, name);
      const [owner] = await this.call(daemon, 'GetNameOwner', 's', name).catch(() => []);
      if (owner) this.#owners.set(name, owner);
    };
    const followed = this.#followed.get(name) ?? follow();
    this.#followed.set(name, followed);
    await followed;
  }

  /** Hears when a program with this name begins on the bus. */
  onArrival(name: string, listener: () => void): Promise<() => void> {
    return this.listen(daemon, (member, body) => member === 'NameOwnerChanged' && body[2] !== '' && listener(), name);
  }

  /** Hears when the program with this name ends. */
  onEnd(name: string, listener: () => void): Promise<() => void> {
    return this.listen(daemon, (member, body) => member === 'NameOwnerChanged' && body[2] === '' && listener(), name);
  }

  async has(name: string): Promise<boolean> {
    const [isThere] = await this.call(daemon, 'NameHasOwner', 's', name);
    return isThere === true;
  }

  async takeName(name: string): Promise<void> {
    await this.connection.requestName(name);
  }

  async leaveName(name: string): Promise<void> {
    await this.connection.releaseName(name);
  }

  offer(path: string, name: string, { properties: offered, methods }: Offer): void {
    this.connection.addMethodHandler((call) => {
      if (call.path !== path) return false;
      const [of, property] = call.body;
      if (call.interface === properties && of === name) {
        const values = Object.fromEntries(Object.entries(offered).map(([key, read]) => [key, read()]));
        if (call.member === 'GetAll') return this.#answer(call, ['a{sv}', values]);
        const value = typeof property === 'string' && Object.hasOwn(values, property) && values[property];
        return value && call.member === 'Get' ? this.#answer(call, ['v', value]) : false;
      }
      const method = call.interface === name && Object.hasOwn(methods, call.member) && methods[call.member];
      return method ? this.#answer(call, method(...call.body)) : false;
    });
  }

  tell(path: string, name: string, member: string, signature = '', ...body: unknown[]): void {
    attempt(() => this.connection.send(Message.newSignal(path, name, member, signature, body)));
  }

  close(): void {
    this.connection.disconnect();
  }

  #answer(call: Message, [signature = '', ...values]: [string?, ...unknown[]] = []): true {
    if (!(call.flags & MessageFlag.NO_REPLY_EXPECTED)) {
      this.connection.send(Message.newMethodReturn(call, signature, values));
    }
    return true;
  }
}

/** The value, however often it was wrapped with its type. */
export function plain(value: unknown): unknown {
  return value instanceof Variant ? plain(value.value) : value;
}

/** Of a dictionary, which arrives as an object. */
export function entryOf(dictionary: unknown, name: string): unknown {
  return isPlainObject(dictionary) && Object.hasOwn(dictionary, name) ? plain(dictionary[name]) : undefined;
}

export function sessionAddress({ DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR }: NodeJS.ProcessEnv): string | undefined {
  if (DBUS_SESSION_BUS_ADDRESS) return DBUS_SESSION_BUS_ADDRESS;
  const usual = XDG_RUNTIME_DIR && `${XDG_RUNTIME_DIR}/bus`;
  return usual && existsSync(usual) ? `unix:path=${usual}` : undefined;
}

export function systemAddress({ DBUS_SYSTEM_BUS_ADDRESS }: NodeJS.ProcessEnv): string | undefined {
  const usual = '/run/dbus/system_bus_socket';
  return DBUS_SYSTEM_BUS_ADDRESS || (existsSync(usual) ? `unix:path=${usual}` : undefined);
}

/** Nothing where there is no such bus. */
export async function joinBus(address: string | undefined, log: (line: string) => void): Promise<Bus | undefined> {
  if (!address) return undefined;
  return Bus.connect(address).catch((error) => {
    log(`the desktop's services are out of reach: ${errorText(error)}`);
    return undefined;
  });
}
