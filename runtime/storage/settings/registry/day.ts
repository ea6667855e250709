import { defaultDay } from '../../../../common/settings/settings.ts';
import { clockSetting, ownAsBefore, section, toggle, wholeNumber } from './builders.ts';
import { rejectSetting } from './definitions.ts';

export const day = section({
  key: 'day',
  title: 'Your day – working hours and planning',
  keys: [
    clockSetting(
      'workStart',
      ownAsBefore,
      'When your working day begins; nothing is planned for you before it',
      defaultDay.workStart,
    ),
    clockSetting('workEnd', ownAsBefore, 'When your working day ends, later than workStart', defaultDay.workEnd),
    wholeNumber('bufferMin', ownAsBefore, 'Time kept free before and after an appointment when slots are looked for', {
      min: 0,
      max: 120,
      allowed: 'minutes',
      default: defaultDay.bufferMin,
    }),
    clockSetting('planAt', ownAsBefore, "When the team's night, which begins at workEnd, is over", defaultDay.planAt),
    toggle('aiHelps', ownAsBefore, 'Let the AI find who takes on a new to-do that has no time', defaultDay.aiHelps),
  ],
  check({ workStart, workEnd }) {
    if (String(workEnd) <= String(workStart)) rejectSetting('day.workEnd', 'a time after day.workStart');
  },
});
