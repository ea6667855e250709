import type { IncomingRequest, OlderPhone } from '../../../../../common/records/pairing.ts';
import { relativeTime } from '../../../controls/time-texts.ts';

/** The older rows of the phone that asks, as far as they are the person's whose device it becomes. */
export function olderPhones(request: IncomingRequest, personId: string | undefined): OlderPhone[] {
  const { kind, replaces = [] } = request;
  return kind === 'personal' ? replaces : replaces.filter((row) => personId !== undefined && row.personId === personId);
}

/** "Replace the old Pixel (last used yesterday)" */
export function replaceLabel(rows: readonly OlderPhone[]): string {
  const lastUsed = Math.max(...rows.map(({ lastSeenAt = 0 }) => lastSeenAt));
  const old = rows.length === 1 ? 'old' : `${rows.length} old`;
  return `Replace the ${old} ${rows[0]?.name}${lastUsed > 0 ? ` (last used ${relativeTime(lastUsed)})` : ''}`;
}
