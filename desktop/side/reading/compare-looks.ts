import { shownAddress } from '../../../common/browser/shown-address.ts';
import { unmatchedLines } from '../../../common/text/unmatched-lines.ts';
import { quoteName } from './snapshot-text.ts';

/** What an agent last read of a tab. */
export interface Look {
  lines: readonly string[];
  url: string;
  title: string;
  /** The number of the document. */
  doc: number;
}

const mostListed = 80;
const fewChanges = 40;
const mostOfPage = 0.6;

/** What changed between two looks at a tab; `full`: the whole snapshot says it better. */
export function compareLooks(before: Look | undefined, now: Look): { text: string; full: boolean } {
  const moved =
    before && before.url !== now.url
      ? [`Address: ${shownAddress(now.url, { longest: 2000 })} (was ${shownAddress(before.url, { longest: 2000 })})`]
      : [];
  if (!before || before.doc !== now.doc) return { text: moved.join('\n'), full: true };
  const head = [...moved, ...(before.title === now.title ? [] : [`Title: ${quoteName(now.title)}`])];
  const added = unmatchedLines(now.lines, before.lines);
  const removed = unmatchedLines(before.lines, now.lines);
  const count = added.length + removed.length;
  if (count > fewChanges && count > mostOfPage * Math.max(before.lines.length, now.lines.length)) {
    return { text: head.join('\n'), full: true };
  }
  const left = Math.max(0, mostListed - added.length);
  const text = [...head, ...listed('Added:', added, mostListed), ...listed('Removed:', removed, left)].join('\n');
  return { text: text || 'No visible changes.', full: false };
}

function listed(title: string, lines: readonly string[], most: number): string[] {
  if (lines.length === 0) return [];
  const more = lines.length - most;
  return [title, ...lines.slice(0, most), ...(more > 0 ? [`… ${more} more (take a full snapshot)`] : [])];
}
