import { refuseNotBuilt } from '../../not-built.ts';
import type { Handler } from '../registrar.ts';
import { checkWindow } from './times.ts';

const maxDays = 14;

export const getPersonCalendar: Handler<'calendar.person'> = ({ from, to }) => {
  checkWindow({ from, to }, maxDays);
  return refuseNotBuilt('calendar.person');
};
