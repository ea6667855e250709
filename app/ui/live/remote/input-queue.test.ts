import { expect, test, vi } from 'vitest';
import type { LiveInput } from '../../../../common/browser/live-input.ts';
import { type Deferred, deferred } from '../../../../common/deferred.ts';
import { useFakeTimers } from '../../../../tests/support/fake-timers.ts';
import { linkLost } from '../../foundation/link/rpc-error.ts';
import { finishInputs, InputQueue } from './input-queue.ts';
import { keysFieldModel } from './keys-field.tsx';
import { framePoint, keyInput } from './remote-input.ts';

const at = (x: number) => ({ x, y: 0, width: 100, height: 100 });
const move = (x: number): LiveInput => ({ kind: 'mouse', type: 'move', ...at(x) });
const wheel = (deltaY: number): LiveInput => ({ kind: 'wheel', ...at(0), deltaX: 0, deltaY });
const text = (typed: string): LiveInput => ({ kind: 'text', text: typed });

function startQueue(inFlight?: number, agentId?: string) {
  const sent: { input: LiveInput; answer: Deferred<void> }[] = [];
  const errors: unknown[] = [];
  const queue = new InputQueue({
    send(_tab, input) {
      const answer = deferred<void>();
      sent.push({ input, answer });
      return answer.promise;
    },
    onError: (error) => errors.push(error),
    inFlight,
    agentId,
  });
  const push = (...inputs: LiveInput[]) => {
    for (const input of inputs) queue.push('t1', input);
  };
  return { queue, push, sent, errors };
}

const settle = () => new Promise((resolve) => setTimeout(resolve));

test('of waiting moves the last is sent, and turns of the wheel add up', async () => {
  const { push, sent } = startQueue(8);
  push(...[1, 2, 3, 4].map(move));
  expect(sent.map(({ input }) => input)).toEqual([move(1)]);
  sent[0]!.answer.resolve();
  await settle();
  expect(sent.map(({ input }) => input)).toEqual([move(1), move(4)]);

  const slow = startQueue();
  slow.push(text('a'), wheel(9000), wheel(9000), move(1), wheel(5));
  expect(slow.queue.pending).toBe(3);
  slow.sent[0]!.answer.resolve();
  await settle();
  expect(slow.sent[1]!.input).toEqual(wheel(10_000));
});

test('after a lost key nothing is typed until the person turns to the field again', async () => {
  const { push, sent, errors } = startQueue();
  push(move(1), text('a'), text('b'));
  sent[0]!.answer.reject(linkLost());
  await settle();
  expect(sent[1]!.input).toEqual(text('a'));
  sent[1]!.answer.reject(linkLost());
  await settle();
  push(text('c'), { kind: 'key', type: 'down', key: 'Enter', code: 'Enter' });
  expect([sent.length, errors]).toEqual([
    2,
    [expect.objectContaining({ message: expect.stringContaining('missing') })],
  ]);
  const press: LiveInput = { kind: 'mouse', type: 'down', ...at(1) };
  push(press, text('a'));
  sent[2]!.answer.resolve();
  await settle();
  expect(sent.slice(2).map(({ input }) => input)).toEqual([press, text('a')]);
});

test('what follows a refused input is not sent', async () => {
  const { queue, push, sent, errors } = startQueue();
  push(text('a'), text('b'), text('c'));
  sent[0]!.answer.resolve();
  await settle();
  sent[1]!.answer.reject(new Error('The browser shows another tab now.'));
  await settle();
  expect(errors).toEqual([new Error('The browser shows another tab now.')]);
  expect([sent.length, queue.pending]).toEqual([2, 0]);

  push(move(1));
  sent[2]!.answer.reject(new Error('No tab.'));
  await settle();
  expect(errors).toHaveLength(1);

  push(...Array.from({ length: 302 }, () => text('x')));
  expect(errors.slice(1)).toMatchObject([{ message: 'Too much input at once. Wait a moment.' }]);
});

test('a browser is handed back after what was typed, and without what takes too long', async () => {
  useFakeTimers();
  const { push, sent, queue } = startQueue(1, 'a');
  const handedBack = vi.fn();
  const handBack = () => void finishInputs('a').then(handedBack);
  push(text('a'), text('b'), move(1));
  handBack();
  sent[0]!.answer.resolve();
  await vi.advanceTimersByTimeAsync(0);
  expect(handedBack).not.toHaveBeenCalled();
  sent[1]!.answer.resolve();
  await vi.advanceTimersByTimeAsync(0);
  expect(handedBack).toHaveBeenCalledTimes(1);

  sent[2]!.answer.resolve();
  push(text('c'), text('d'));
  handBack();
  await vi.advanceTimersByTimeAsync(5000);
  expect([handedBack.mock.calls.length, queue.pending]).toEqual([2, 0]);
});

test('a point beside the picture is none', () => {
  const box = { left: 10, top: 0, width: 400, height: 400 };
  const size = { width: 800, height: 400 };
  expect(framePoint({ x: 110, y: 150 }, box, size)).toEqual({ x: 200, y: 100, ...size });
  expect(framePoint({ x: 110, y: 99 }, box, size)).toBeUndefined();
  expect(framePoint({ x: 110, y: 100 }, box, { width: 0, height: 0 })).toMatchObject({ x: 100, width: 400 });
});

const keys: [Partial<KeyboardEvent>, object | undefined][] = [
  [
    { key: 'a', code: 'KeyA', keyCode: 65 },
    { key: 'a', code: 'KeyA', keyCode: 65 },
  ],
  [
    { key: 'A', code: 'x y', keyCode: 300, shiftKey: true, repeat: true },
    { key: 'A', code: '', modifiers: 8, repeat: true },
  ],
  [{ key: 'v', ctrlKey: true }, undefined],
  [
    { key: 'v', ctrlKey: true, altKey: true },
    { key: 'v', code: '', modifiers: 3 },
  ],
  [{ key: 'Escape' }, undefined],
  [{ key: 'k', isComposing: true }, undefined],
];

test('keys that belong to the app or to a paste stay here', () => {
  const plain = { code: '', keyCode: 0, altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };
  for (const [event, input] of keys) {
    const sent = keyInput({ ...plain, ...event } as KeyboardEvent, 'down');
    expect(sent).toEqual(input && { kind: 'key', type: 'down', ...input });
  }
});

test("a phone's keyboard types text, and deletes", () => {
  const sent: LiveInput[] = [];
  const model = keysFieldModel((input) => sent.push(input));
  model.input('\u200bhé\u0007');
  model.input('');
  model.input('\u200b');
  const backspace = { kind: 'key', key: 'Backspace', code: 'Backspace', keyCode: 8 };
  expect(sent).toEqual([text('hé'), { ...backspace, type: 'down' }, { ...backspace, type: 'up' }]);
});
