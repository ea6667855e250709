import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RpcError } from '../../../foundation/link/rpc-error.ts';
import { NotesAutosave } from './notes-autosave.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function openNotes() {
  const runtime = { text: '', version: 0, readMs: 0, sent: [] as string[], onSave: () => {} };
  const answer = (ms: number) => {
    const notes = { conversationId: 'c', text: runtime.text, version: runtime.version };
    return new Promise<typeof notes>((resolve) => setTimeout(resolve, ms, notes));
  };
  const notes = new NotesAutosave({
    get: () => answer(runtime.readMs),
    async save(text, onlyOver) {
      if (onlyOver !== runtime.version) throw new RpcError({ code: 'conflict', message: 'Changed meanwhile' });
      runtime.sent.push(text);
      Object.assign(runtime, { text, version: runtime.version + 1 });
      const saved = answer(10);
      runtime.onSave();
      return saved;
    },
  });
  await Promise.all([notes.load(), vi.runAllTimersAsync()]);
  return { runtime, notes };
}

test('typing is sent once, a second after the last key', async () => {
  const { runtime, notes } = await openNotes();
  for (const text of ['a', 'ab']) {
    notes.edit(text);
    await vi.advanceTimersByTimeAsync(999);
  }
  expect(runtime.sent).toEqual([]);
  await vi.runAllTimersAsync();
  expect(runtime.sent).toEqual(['ab']);
});

test('a text that is still unsaved after three sends in a row goes out by itself', async () => {
  const { runtime, notes } = await openNotes();
  runtime.onSave = () => {
    if (runtime.sent.length > 3) return;
    notes.edit(`${runtime.text}a`);
    queueMicrotask(() => notes.flush());
  };
  notes.edit('a');
  await vi.runAllTimersAsync();
  expect([runtime.text, notes.unsaved]).toEqual(['aaaa', false]);
});

test('a read that a save has overtaken does not bring the older text back', async () => {
  const { runtime, notes } = await openNotes();
  runtime.readMs = 5000;
  void notes.load();
  notes.edit('mine');
  await vi.runAllTimersAsync();
  expect(notes.text.value).toBe('mine');
});

test('a version that is announced during a save is read after it', async () => {
  const { runtime, notes } = await openNotes();
  runtime.onSave = () => notes.changed(Object.assign(runtime, { text: 'theirs', version: 2 }).version);
  notes.edit('mine');
  await vi.runAllTimersAsync();
  expect(notes.text.value).toBe('theirs');
});

test('what others save while the person types stays beside it, also when this page could not be told', async () => {
  const { runtime, notes } = await openNotes();
  notes.edit('Flour\n');
  await vi.runAllTimersAsync();
  const theirs = (text: string) => Object.assign(runtime, { text, version: runtime.version + 1 });
  theirs('Flour 20 kg\n');
  notes.edit('Flour\nYeast\n');
  await vi.runAllTimersAsync();
  expect([runtime.text, notes.text.value]).toEqual(['Flour 20 kg\nYeast\n', 'Flour 20 kg\nYeast\n']);

  // The link breaks: what was sent arrives, and its answer does not.
  runtime.onSave = () => {
    throw new Error('Offline');
  };
  notes.edit(`${runtime.text}Sal`);
  await vi.runAllTimersAsync();
  runtime.onSave = () => {};
  notes.edit(`${runtime.text}t`);
  await Promise.all([notes.resume(), vi.runAllTimersAsync()]);
  expect([runtime.text, notes.unsaved]).toEqual(['Flour 20 kg\nYeast\nSalt', false]);
});
