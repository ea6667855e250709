import { scheduleMethods } from '../../../common/methods/schedules.ts';
import { registrar } from '../registrar.ts';
import { deleteSchedule, listSchedules, previewSchedule } from './schedules.ts';
import { updateSchedule } from './update-schedule.ts';

export const registerSchedulesRpc = registrar(scheduleMethods, {
  'schedules.list': { agent: 'open', run: listSchedules },
  'schedules.update': { agent: 'open', words: ['title', 'body'], run: updateSchedule },
  'schedules.preview': { agent: 'open', run: previewSchedule },
  'schedules.delete': { agent: 'open', run: deleteSchedule },
});
