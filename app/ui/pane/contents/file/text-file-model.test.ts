import { expect, test, vi } from 'vitest';
import type { PathRead } from '../../../../../common/records/path.ts';
import { useFakeTimers } from '../../../../../tests/support/fake-timers.ts';
import { RpcError } from '../../../foundation/link/rpc-error.ts';
import { fileStatusText, TextFileModel } from './text-file-model.ts';

/** A file whose answers are made at once, and arrive when `held` settles. */
async function openFile(text?: string) {
  const disk = { text, held: Promise.resolve(), isAway: false };
  const facts = () => ({
    path: '/a',
    size: disk.text?.length ?? 0,
    stamp: disk.text === undefined ? '' : `#${disk.text}`,
  });
  const late = <Answer>(answer: Answer) => disk.held.then(() => answer);
  const model = new TextFileModel({
    read(since) {
      const state = since === facts().stamp ? 'same' : disk.text === undefined ? 'missing' : 'text';
      return late<PathRead>({ ...facts(), state, text: disk.text });
    },
    async write(written, base) {
      const details = { reachable: false };
      if (disk.isAway) throw new RpcError({ code: 'unavailable', message: 'Laptop is offline.', details });
      if (base !== undefined && base !== facts().stamp) throw new RpcError({ code: 'conflict', message: 'Changed.' });
      disk.text = written;
      return late(facts());
    },
  });
  await model.open();

  /** Starts the step, and gives the function that lets its answer arrive. */
  function slowly(step: () => Promise<unknown>) {
    let arrive = () => {};
    disk.held = new Promise((resolve) => (arrive = resolve));
    const done = step();
    disk.held = Promise.resolve();
    return () => Promise.all([arrive(), done]);
  }
  return { disk, model, slowly, status: () => fileStatusText(model.state.value, '1 B', '⌘') };
}

test.each([
  ['\uFEFFa\r\nb', '\uFEFFa\r\nb\r\nc'],
  ['a\nb', 'a\nb\nc'],
  ['a\rb', 'a\nb\nc'],
])('%j keeps its line ends', async (before, after) => {
  const { disk, model } = await openFile(before);
  model.edit(`${model.text.value}\nc`);
  await model.save();
  expect(disk.text).toBe(after);
});

test('what cannot be saved while its PC is away is saved once that is back, unless others wrote there meanwhile', async () => {
  useFakeTimers();
  const { disk, model, status } = await openFile('old');
  const pass = () => vi.advanceTimersByTimeAsync(10_000);
  disk.isAway = true;
  model.edit('mine');
  await model.save();
  await pass();
  expect([disk.text, status()]).toEqual(['old', 'Laptop is offline. It is saved there once that PC is back']);
  disk.isAway = false;
  await pass();
  expect([disk.text, status()]).toEqual(['mine', '1 B']);

  disk.isAway = true;
  model.edit('mine too');
  await model.save();
  Object.assign(disk, { isAway: false, text: 'theirs' });
  await pass();
  expect([disk.text, status()]).toEqual(['theirs', 'Changed on disk. ⌘S keeps your text']);
});

test.each(['old', undefined])('a change on disk of %j is overwritten only after the person was told', async (text) => {
  const { disk, model, status } = await openFile(text);
  model.create();
  model.edit('mine');
  disk.text = 'theirs';
  await model.save();
  expect([disk.text, status()]).toEqual(['theirs', 'Changed on disk. ⌘S keeps your text']);
  await model.save();
  expect([disk.text, status()]).toEqual(['mine', '1 B']);
});

test.each(['load', 'poll', 'save'] as const)('what is typed before the answer to %s stays unsaved', async (step) => {
  const { disk, model, slowly } = await openFile('old');
  if (step === 'save') model.edit('first');
  else disk.text = 'theirs';
  const arrive = slowly(() => model[step]());
  model.edit('mine');
  await arrive();
  expect([model.text.value, model.state.value.dirty]).toEqual(['mine', true]);
});

test('a poll that a whole save has overtaken does not bring the older text back', async () => {
  const { disk, model, slowly } = await openFile('old');
  disk.text = 'theirs';
  const arrive = slowly(() => model.poll());
  model.edit('mine');
  await model.save();
  await model.save();
  await arrive();
  expect([disk.text, model.text.value]).toEqual(['mine', 'mine']);
});
