import { expect, test } from 'vitest';
import { seenFromElsewhere } from './seen-from-elsewhere.ts';

test.each([
  ['Only on this PC', 'Only on your PC “Desk”', 'Only on the PC'],
  ['This PC was removed', 'Your PC “Desk” was removed', 'The PC was removed'],
  ['This PC has left: restart this PC', 'Your PC “Desk” has left: restart your PC', 'The PC has left: restart the PC'],
  ["This PC's voice", "Your PC's voice", "The PC's voice"],
  [
    'There is no "this PC.md" on this PC',
    'There is no "this PC.md" on your PC “Desk”',
    'There is no "this PC.md" on the PC',
  ],
  [
    'Works on this computer, not on another PC',
    'Works on your PC “Desk”, not on another PC',
    'Works on the PC, not on another PC',
  ],
])('"%s" is "%s" on a phone, and "%s" on that of a colleague', (text, owner, colleague) => {
  expect([seenFromElsewhere(text, 'Desk'), seenFromElsewhere(text, undefined)]).toEqual([owner, colleague]);
});
