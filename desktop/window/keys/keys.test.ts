import { expect, test } from 'vitest';
import { tabKeyCommand } from '../../../common/desktop/tab-keys.ts';
import { FeedbackKey, type KeyPress } from './feedback-key.ts';

/** "Ctrl+Shift+f" */
function press(keys: string, more: Partial<KeyPress> = {}): KeyPress {
  const parts = keys.split(/\+(?=.)/);
  const key = parts.at(-1) ?? '';
  const held = (name: string) => parts.slice(0, -1).includes(name);
  const modifiers = { shiftKey: held('Shift'), ctrlKey: held('Ctrl'), altKey: held('Alt'), metaKey: held('Cmd') };
  return { type: 'keydown', key, code: `Key${key.toUpperCase()}`, repeat: false, ...modifiers, ...more };
}

test.each([
  ['Ctrl+Shift+F', undefined],
  ['Ctrl+Shift+R', 'main hard-reload'],
  ['Ctrl+Shift+x', undefined],
  ['Ctrl+Shift+I', 'main devtools'],
  ['Ctrl+T', 'app new-tab'],
  ['Ctrl+3', 'app tab-3'],
  ['Ctrl++', 'main zoom-in'],
  ['Ctrl+k', 'host k'],
  ['Ctrl+h', 'app history'],
  ['Ctrl+Shift+Tab', 'app previous-tab'],
  ['Alt+ArrowLeft', 'main back'],
  ['Alt+d', 'app address'],
  ['Shift+F5', 'main hard-reload'],
  ['Escape', undefined],
  ['t', undefined],
])('in a tab, %s means %s', (keys, wanted) => {
  const found = tabKeyCommand(press(keys), false, false);
  expect(found && `${found.for} ${found.command}`).toBe(wanted);
});

test('Escape stops a tab that loads, and a Mac has keys of its own', () => {
  expect(tabKeyCommand(press('Escape'), false, true)?.command).toBe('stop');
  expect(tabKeyCommand(press('Cmd+['), true, false)?.command).toBe('back');
  expect(tabKeyCommand(press('Cmd+y'), true, false)?.command).toBe('history');
  expect(tabKeyCommand(press('Alt+d'), true, false)).toBeUndefined();
});

test('the feedback key is pressed once, however long it is held, and released whatever else is let go first', () => {
  const key = new FeedbackKey(false);
  const steps = [
    press('Ctrl+Shift+F'),
    press('Ctrl+Shift+F', { repeat: true }),
    press('f', { type: 'keyup' }),
    press('f', { type: 'keyup' }),
    press('Ctrl+f'),
    // A keyboard of another script.
    press('Ctrl+Shift+а', { code: 'KeyF' }),
  ];
  expect(steps.map((step) => key.step(step))).toEqual(['down', 'swallow', 'up', undefined, undefined, 'down']);
  // The window lost the focus.
  expect([key.release(), key.step(press('f', { type: 'keyup' }))]).toEqual(['up', undefined]);
});
