import { expect, test, vi } from 'vitest';
import { type DataChannel, FramedChannel } from './framed-channel.ts';

class TestChannel implements DataChannel {
  bufferedAmount = 0;
  bufferedAmountLowThreshold = 0;
  sent: (string | Buffer)[] = [];
  onmessage?: DataChannel['onmessage'];
  onclose?: () => void;
  #drained = () => {};
  bufferedAmountLow = { subscribe: (listener: () => void) => void (this.#drained = listener) };

  send(data: string | Buffer): void {
    this.sent.push(data);
    this.bufferedAmount += data.length;
  }

  drain(): void {
    this.bufferedAmount = 0;
    this.#drained();
  }

  close(): void {}
}

function framed() {
  const channel = new TestChannel();
  const wire = new FramedChannel(channel);
  const [got, closes]: [number[], unknown[][]] = [[], []];
  wire.onMessage(({ length }) => got.push(length));
  wire.onClose((...close) => closes.push(close));
  return { channel, wire, got, closes, take: (data: string | Buffer) => channel.onmessage?.({ data }) };
}

const piece = (flag: number, size: number) => Buffer.concat([Buffer.of(flag), Buffer.alloc(size)]);

test('a large message crosses in pieces, of which the channel holds only a few at a time', () => {
  const [from, to] = [framed(), framed()];
  to.take('hello');
  to.wire.trusted();
  const size = 8 * 1024 * 1024;
  const left = vi.fn();
  from.wire.send(Buffer.alloc(size), left);
  expect(from.channel.bufferedAmount).toBeLessThan(300 * 1024);
  expect(left).not.toHaveBeenCalled();
  for (let sent = -1; sent !== from.channel.sent.length; ) {
    sent = from.channel.sent.length;
    from.channel.drain();
  }
  for (const data of from.channel.sent) to.take(data);
  expect(to.got).toEqual([5, size]);
  expect(left).toHaveBeenCalledOnce();
});

test.each<[string, boolean, (string | Buffer)[]]>([
  ['not a handshake', false, [piece(0, 10)]],
  ['not a handshake', false, ['x'.repeat(16_385)]],
  ['not a handshake', false, ['hello', piece(0, 16_384)]],
  ['bad text', true, ['x'.repeat(16_385)]],
  ['bad text', true, [piece(1, 16_384), 'hello']],
  ['bad piece', true, [piece(1, 100)]],
  ['bad piece', true, [piece(0, 0)]],
  ['bad piece', true, [piece(2, 16_384)]],
  ['too large', true, Array.from({ length: 513 }, () => piece(1, 16_384))],
])('closes on what no other PC would send: %s', async (reason, isTrusted, messages) => {
  const { wire, take, closes } = framed();
  if (isTrusted) wire.trusted();
  for (const message of messages) take(message);
  await Promise.resolve();
  expect(closes).toEqual([[4000, reason]]);
});

test('closes rather than let what the other side does not take fill the memory', async () => {
  const { wire, closes } = framed();
  for (let i = 0; i < 4; i++) wire.send(Buffer.alloc(8 * 1024 * 1024));
  await Promise.resolve();
  expect(closes).toEqual([[1006, 'send buffer full']]);
});
