import { retold, type ToldText, told, toldLines } from '../../../common/browser/told-text.ts';
import { unmatchedLines } from '../../../common/text/unmatched-lines.ts';
import { quoteName } from './snapshot-text.ts';

/** What an agent last read of a tab. */
export interface Look {
  lines: readonly ToldText[];
  url: ToldText;
  title: ToldText;
  /** The number of the document. */
  doc: number;
}

const mostListed = 80;
const fewChanges = 40;
const mostOfPage = 0.6;

/** What changed between two looks at a tab; `full`: the whole snapshot says it better. */
export function compareLooks(before: Look | undefined, now: Look): { text: ToldText; full: boolean } {
  const moved = before && before.url !== now.url ? [told`Address: ${now.url} (was ${before.url})`] : [];
  if (!before || before.doc !== now.doc) return { text: toldLines(moved), full: true };
  const head = [...moved, ...(before.title === now.title ? [] : [told`Title: ${retold(quoteName, now.title)}`])];
  const added = unmatchedLines(now.lines, before.lines);
  const removed = unmatchedLines(before.lines, now.lines);
  const count = added.length + removed.length;
  if (count > fewChanges && count > mostOfPage * Math.max(before.lines.length, now.lines.length)) {
    return { text: toldLines(head), full: true };
  }
  const left = Math.max(0, mostListed - added.length);
  const text = toldLines([
    ...head,
    ...listed(told`Added:`, added, mostListed),
    ...listed(told`Removed:`, removed, left),
  ]);
  return { text: text || told`No visible changes.`, full: false };
}

function listed(title: ToldText, lines: readonly ToldText[], most: number): ToldText[] {
  if (lines.length === 0) return [];
  const more = lines.length - most;
  return [title, ...lines.slice(0, most), ...(more > 0 ? [told`… ${more} more (take a full snapshot)`] : [])];
}
