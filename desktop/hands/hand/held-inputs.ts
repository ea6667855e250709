import { askExtension, type Extension } from '../../platform/linux/services/screen/ask-extension.ts';
import type { Desk } from '../../platform/x11/desk.ts';

const queryDeviceState = 30;
const [keyClass, buttonClass] = [0, 1];
const headLength = 24;

type Kind = 'key' | 'button';

/** Events of the extension XTEST, and those by which XInput tells of them. */
const sends = { key: { down: 2, up: 3 }, button: { down: 4, up: 5 } };
const move = 6;
const touchBegin = 22;
export const rawEvents = { keyDown: 13, buttonDown: 15, move: 17, presses: [13, 15, touchBegin] };
const queryAll = 0;
const ofAgents = / XTEST (pointer|keyboard)$/;

interface Device {
  deviceId: number;
  name: string;
}

/** The agents' mouse and keyboard. It knows what it holds down, and which events come from it. */
export class HeldInputs {
  readonly #held = new Map<string, [Kind, number]>();
  /** Events that are still to come back, by what they say. */
  #echoes = new Map<string, number>();

  static async of(desk: Desk): Promise<HeldInputs> {
    const [test, devices] = await Promise.all([
      desk.ask<Extension>('require', 'xtest'),
      askExtension<Device[]>(desk, 'xinput', 'XIQueryDevice', queryAll),
    ]);
    // Else a release waits while another program holds the screen's server.
    test.GrabControl?.(true);
    return new HeldInputs(
      desk,
      test,
      new Set(devices.filter(({ name }) => ofAgents.test(name)).map((one) => one.deviceId)),
    );
  }

  private constructor(
    private readonly desk: Desk,
    private readonly test: Extension,
    /** Every program that plays an input shares these devices. */
    readonly devices: ReadonlySet<number>,
  ) {}

  move(x: number, y: number): void {
    this.#expect(rawEvents.move, 0);
    this.test.FakeInput?.(move, 0, 0, this.desk.root, x, y);
  }

  press(kind: Kind, code: number): void {
    this.#held.set(`${kind} ${code}`, [kind, code]);
    this.#expect(kind === 'key' ? rawEvents.keyDown : rawEvents.buttonDown, code);
    this.test.FakeInput?.(sends[kind].down, code, 0, 0, 0, 0);
  }

  release(kind: Kind, code: number): void {
    this.#held.delete(`${kind} ${code}`);
    this.test.FakeInput?.(sends[kind].up, code, 0, 0, 0, 0);
  }

  /** The last pressed first. Only `Presses` lets go of what may carry something. */
  releaseAll(): void {
    for (const [kind, code] of [...this.#held.values()].reverse()) this.release(kind, code);
  }

  /** What a program held that was killed. Only these devices': the person may be holding the same key. */
  async left(): Promise<Held> {
    const none: Held = { keys: [], buttons: [] };
    const left = await Promise.all([...this.devices].map((device) => heldOn(this.desk, device).catch(() => none)));
    return { keys: left.flatMap(({ keys }) => keys), buttons: left.flatMap(({ buttons }) => buttons) };
  }

  async releaseLeft({ keys, buttons }: Held): Promise<void> {
    for (const key of keys) this.release('key', key);
    for (const button of buttons) this.release('button', button);
    await this.desk.settled();
  }

  /** Whether this event tells of an input that was sent here. */
  isEcho(event: number, code: number): boolean {
    const key = `${event} ${event === rawEvents.move ? 0 : code}`;
    const expected = this.#echoes.get(key) ?? 0;
    this.#echoes.set(key, Math.max(0, expected - 1));
    return expected > 0;
  }

  /** When this comes back, all events of what was sent have come. */
  async settled(): Promise<void> {
    await this.desk.settled();
    this.#echoes = new Map();
  }

  #expect(event: number, code: number): void {
    const key = `${event} ${code}`;
    this.#echoes.set(key, (this.#echoes.get(key) ?? 0) + 1);
  }
}

interface Held {
  keys: number[];
  buttons: number[];
}

interface Wire {
  seq_num: number;
  pack_stream: { put(bytes: Buffer): void; submit(hasAnswer: boolean): void };
  replies: Record<number, [read: (answer: Buffer) => Held, done: (error: Error | null, held: Held) => void]>;
}

/** The keys and buttons that are down on one device. Our X11 package lacks this request. */
async function heldOn(desk: Desk, device: number): Promise<Held> {
  const { majorOpcode } = await desk.ask<Extension & { majorOpcode: number }>('require', 'xinput');
  const wire = desk.client as unknown as Wire;
  return new Promise((resolve, reject) => {
    wire.seq_num++;
    wire.pack_stream.put(Buffer.of(majorOpcode, queryDeviceState, 2, 0, device, 0, 0, 0));
    wire.replies[wire.seq_num] = [readHeld, (error, held) => (error ? reject(error) : resolve(held))];
    wire.pack_stream.submit(true);
  });
}

function readHeld(answer: Buffer): Held {
  const held: Held = { keys: [], buttons: [] };
  let at = headLength;
  for (let left = answer[0] ?? 0; left > 0; left--) {
    const [kind, length = 0] = [answer[at], answer[at + 1]];
    const down = bitsOf(answer.subarray(at + 4, at + 36));
    if (kind === keyClass) held.keys.push(...down);
    if (kind === buttonClass) held.buttons.push(...down);
    at += Math.max(length, 1);
  }
  return held;
}

function bitsOf(bytes: Buffer): number[] {
  return [...bytes].flatMap((byte, at) =>
    [0, 1, 2, 3, 4, 5, 6, 7].flatMap((bit) => (byte & (1 << bit) ? at * 8 + bit : [])),
  );
}
