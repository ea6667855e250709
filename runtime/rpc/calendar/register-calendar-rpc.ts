import { calendarMethods } from '../../../common/methods/calendar.ts';
import { registrar } from '../registrar.ts';

export const registerCalendarRpc = registrar(calendarMethods, {});
