import { hourMs } from '../../../../common/time/durations.ts';

const maxLines = 4;

/** What comes next, and what follows it with no more than an hour between. */
export function nextLines<Entry extends { startAt: number; endAt: number }>(
  entries: readonly Entry[],
  now: number,
): Entry[] {
  const lines: Entry[] = [];
  for (const entry of entries
    .filter(({ endAt }) => endAt > now)
    .sort((a, b) => a.startAt - b.startAt || a.endAt - b.endAt)) {
    const followsOn = lines.length === 0 || lines.some(({ endAt }) => entry.startAt <= endAt + hourMs);
    if (!followsOn || lines.length === maxLines) break;
    lines.push(entry);
  }
  return lines;
}
