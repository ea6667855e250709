import { isCallNoteRow, isCallRecord } from '../../../../../common/chats/call-lines.ts';
import { isEditNote } from '../../../../../common/chats/line-rules.ts';
import type { Line } from '../../../data/lines/line.ts';
import { keptQuote } from './status/kept-quote.ts';
import { begunOf } from './steady-drafts.ts';

/** A message, or a run of status lines. */
interface TimelineItem {
  first: Line;
  lines: Line[];
  opensDay: boolean;
}

/** Notes of edits are for agents, and what was said in a call belongs to the call. */
export function timelineItems(lines: readonly Line[]): TimelineItem[] {
  const items: TimelineItem[] = [];
  let [dayStart, dayEnd] = [0, 0];
  for (const line of lines) {
    if (isEditNote(line) || isCallNoteRow(line)) continue;
    const before = items.at(-1);
    const at = begunOf(line);
    // What another PC brings that was away may be older than the lines above it.
    const opensDay = !before || at < dayStart || at >= dayEnd;
    const day = new Date(at);
    if (opensDay) [dayStart, dayEnd] = [day.setHours(0, 0, 0, 0), day.setHours(24, 0, 0, 0)];
    if (!opensDay && isPlainStatus(line) && isPlainStatus(before.first)) before.lines.push(line);
    else items.push({ first: line, lines: [line], opensDay });
  }
  return items;
}

/** A call, and a status line that keeps a quote, stand by themselves. */
export function isPlainStatus(line: Line): boolean {
  return line.kind === 'status' && !isCallRecord(line) && !keptQuote(line);
}
