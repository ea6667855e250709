import type { Extension } from '../../platform/linux/services/screen/ask-extension.ts';
import type { Desk } from '../../platform/x11/desk.ts';

export interface Held {
  keys: number[];
  buttons: number[];
}

const queryDeviceState = 30;
const [keyClass, buttonClass] = [0, 1];
const headLength = 24;

interface Wire {
  seq_num: number;
  pack_stream: { put(bytes: Buffer): void; submit(hasAnswer: boolean): void };
  replies: Record<number, [read: (answer: Buffer) => Held, done: (error: Error | null, held: Held) => void]>;
}

/** The keys and buttons that are down on one device. Our X11 package lacks this request. */
export async function heldOn(desk: Desk, device: number): Promise<Held> {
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
