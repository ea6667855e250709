import { isCallNoteRow } from '../../../../../common/chats/call-lines.ts';
import { isEditNote } from '../../../../../common/chats/line-rules.ts';
import { daysBetween } from '../../../controls/time-texts.ts';
import type { Line } from '../../../data/lines/line.ts';

/** A message, or a run of status lines. */
interface TimelineItem {
  first: Line;
  lines: Line[];
  opensDay: boolean;
}

/** Notes of edits are for agents, and what was said in a call belongs to the call. */
export function timelineItems(lines: readonly Line[]): TimelineItem[] {
  const items: TimelineItem[] = [];
  for (const line of lines) {
    if (isEditNote(line) || isCallNoteRow(line)) continue;
    const before = items.at(-1);
    const opensDay = !before || daysBetween(before.first.createdAt, line.createdAt) > 0;
    if (!opensDay && line.kind === 'status' && before.first.kind === 'status') before.lines.push(line);
    else items.push({ first: line, lines: [line], opensDay });
  }
  return items;
}
