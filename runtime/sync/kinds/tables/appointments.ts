import { humanId } from '../../../../common/ids.ts';
import { localSource } from '../../../../common/records/calendar-entry.ts';
import type { Services } from '../../../services.ts';
import type { TableRules } from './table-kind.ts';

/** The person's own appointments. What mirrors a connected calendar stays on the PC that reads it. */
export function appointmentRules(services: Services): TableRules {
  return {
    view: (row) => (row.source_id === localSource && row.owner_id === humanId ? row : undefined),
    drop: (id) => services.calendar.drop(id),
  };
}
