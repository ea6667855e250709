import { afterEach, expect, test } from 'vitest';
import { closeToasts, showToast, toastError, toastList } from './toasts.ts';

afterEach(() => closeToasts(() => true));

test('what fails again is told once, and what offers an action once for each case', () => {
  for (const place of ['a', 'b', 'b']) {
    toastError('No disk.', 'Not saved');
    showToast({ title: 'Answered', taskId: place });
    showToast({ title: 'Removed', action: { label: 'Undo', run: () => place } });
  }
  expect(toastList.value.map(({ title, taskId }) => [title, taskId])).toEqual([
    ['Answered', 'a'],
    ['Removed', undefined],
    ['Removed', undefined],
    ['Not saved', undefined],
    ['Answered', 'b'],
    ['Removed', undefined],
  ]);
});
