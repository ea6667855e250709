import { expect, test } from 'vitest';
import type { DeviceView } from '../../../../common/records/device.ts';
import { outdatedText } from './outdated-partner.ts';

const pc = (facts: Partial<DeviceView>) =>
  ({ id: 'a', name: 'PC', kind: 'pc', status: 'offline', ...facts }) as DeviceView;
const anns = { ownerId: 'per_ann' };

test.each<[string, Partial<DeviceView>[], string | undefined]>([
  ['is linked', [{ ...anns, status: 'online' }], undefined],
  ['is off', [anns], undefined],
  ['is outdated', [{ ...anns, outdated: {} }], 'The PC of Ann gets nothing until Tamsel is updated there'],
  [
    'is outdated beside a second one',
    [
      { ...anns, outdated: {} },
      { ...anns, status: 'online' },
    ],
    undefined,
  ],
  ['is a colleague’s', [{ ownerId: 'per_kim', outdated: {} }], undefined],
  [
    'is reached through a company that finds this PC outdated',
    [{ ofFirm: true, status: 'online', findsUsOutdated: true }],
    'Nothing goes out or comes in: update Tamsel on the PC',
  ],
])('the chat with somebody whose PC %s', (_, devices, text) =>
  expect(outdatedText('per_ann', 'Ann', devices.map(pc))).toBe(text),
);
