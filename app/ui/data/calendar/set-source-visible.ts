import type { CalendarSourceView } from '../../../../common/records/calendar-source.ts';
import { toastError } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { calendarSourceList } from '../lists.ts';

/** Shows at once; a failure brings the old state back. */
export async function setSourceVisible(source: CalendarSourceView, visible: boolean): Promise<void> {
  calendarSourceList.put({ ...source, visible });
  try {
    calendarSourceList.put(await rpc.call('calendar.updateSource', { id: source.id, visible }));
  } catch (error) {
    calendarSourceList.put(source);
    toastError(error, 'Could not change the calendar');
  }
}
