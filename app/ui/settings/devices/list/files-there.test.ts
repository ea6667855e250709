import { expect, test, vi } from 'vitest';
import { answerAsk, askRequest } from '../../../controls/layers/ask.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { FilesThere } from './files-there.tsx';

const laptop = { id: 'laptop', name: 'Laptop' };

function onLaptop(made: object, ...copied: object[]): void {
  const answers: Record<string, object[]> = { 'devices.filesMade': [made], 'devices.copyFiles': copied };
  vi.spyOn(rpc, 'call').mockImplementation(
    (async (method: string) => answers[method]?.shift() ?? new Promise(() => {})) as never,
  );
}

test.each([
  ['before the page knows what is lost', false, { stored: 3, isThere: false }, [], 'Lose 3 photos and files?'],
  [
    'while photos are copied',
    true,
    { stored: 3, isThere: true },
    [{ left: 1, isOver: false }],
    'Lose 1 photo or file?',
  ],
  ['once all is copied', true, { stored: 3, isThere: true }, [{ left: 0, isOver: true }], undefined],
  [
    'that gave none of them',
    true,
    { stored: 3, isThere: true },
    [{ left: 3, isOver: true }],
    'Lose 3 photos and files?',
  ],
  ['a PC without any', false, { stored: 0, isThere: true }, [], undefined],
])('whoever removes a PC %s is asked once more, or not', async (_, isRead, made, copied, question) => {
  onLaptop({ files: [], ...made }, ...copied);
  const there = new FilesThere(laptop);
  if (isRead) await new Promise(setImmediate);
  const going = there.mayGo();
  await new Promise(setImmediate);
  expect(askRequest.value?.title).toBe(question);
  answerAsk(undefined);
  expect(await going).toBe(question === undefined);
});

test('what only the PCs have that go together is asked about, though each of them alone takes nothing along', async () => {
  onLaptop({ files: [], stored: 0, isThere: true });
  const there = new FilesThere(laptop);
  await new Promise(setImmediate);
  const call = vi
    .mocked(rpc.call)
    .mockImplementation((async () => ({ files: [], stored: 2, isThere: false })) as never);
  const going = there.mayGo(['attic']);
  await new Promise(setImmediate);
  expect(call).toHaveBeenLastCalledWith('devices.filesMade', { id: 'laptop', also: ['attic'] });
  expect(askRequest.value?.title).toBe('Lose 2 photos and files?');
  answerAsk(undefined);
  expect(await going).toBe(false);
});
