import { retold, type ToldText } from '../../../common/browser/told-text.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { unmatchedLines } from '../../../common/text/unmatched-lines.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';

const shownAdded = 60;
const shownRemoved = 25;
const longestLine = 240;

interface Looks {
  /** What the agent last saw of the page; nothing when it never did. */
  before?: ToldText;
  after: ToldText;
  urlBefore: ToldText;
  url: ToldText;
  titleBefore?: ToldText;
  title: ToldText;
  /** The whole snapshot is asked for. */
  full?: boolean;
}

export interface PageChanges {
  text: ToldText;
  /** The text is the whole snapshot. */
  full: boolean;
  added: number;
  removed: number;
}

/** What an agent reads after its steps: what changed, or the whole page when most of it did. */
export function reviewChanges({ before, after, urlBefore, url, titleBefore, title, full }: Looks): PageChanges {
  const lines = linesOf(after);
  const whole = (lead = '') => ({
    text: retold((page) => lead + page, after),
    full: true,
    added: lines.length,
    removed: 0,
  });
  if (full || before === undefined) return whole();
  if (withoutFragment(urlBefore) !== withoutFragment(url)) return whole(`New page (was ${urlBefore}):\n`);

  // The page was loaded anew, as after most forms: the agent needs all the refs, though many lines read as before.
  const refs = new Set(refsOf(before));
  if (refs.size > 0 && !refsOf(after).some((ref) => refs.has(ref))) return whole('The page was loaded again:\n');

  const old = linesOf(before);
  const { added, removed } = withoutLostFocus(unmatchedLines(lines, old), unmatchedLines(old, lines));
  const count = added.length + removed.length;
  if (count > 6 && count / 2 / Math.max(1, lines.length, old.length) >= 0.6)
    return whole('Most of the page changed:\n');

  const text = [
    titleBefore !== undefined && titleBefore !== title && `Title now "${title}".`,
    urlBefore !== url && `Address now ${url}.`,
    ...added
      .filter((line) => /^(alert)?dialog\b/.test(line))
      .slice(0, 3)
      .map((line) => `New dialog: ${short(line)}`),
    ...changeLines(added, removed),
  ];
  return {
    text: retold(() => text.filter(Boolean).join('\n')),
    full: false,
    added: added.length,
    removed: removed.length,
  };
}

/** Each step moves the focus. Where it is now says enough: not where it was, nor how that line reads without it. */
function withoutLostFocus(added: string[], removed: string[]): { added: string[]; removed: string[] } {
  const plain = (line: string) => line.replace(' [active]', '');
  const [plainAdded, plainRemoved] = [new Set(added.map(plain)), new Set(removed.map(plain))];
  return {
    added: added.filter((line) => line.includes(' [active]') || !plainRemoved.has(line)),
    removed: removed.filter((line) => !plainAdded.has(plain(line))),
  };
}

function changeLines(added: string[], removed: string[]): string[] {
  if (added.length + removed.length === 0) return ['No change in the page since my last snapshot of this tab.'];
  return [
    `Changes since my last snapshot of this tab (+${added.length} −${removed.length} lines; browser.snapshot shows all):`,
    ...listed('+', added, shownAdded),
    ...listed('−', removed, shownRemoved),
  ];
}

function listed(mark: string, lines: string[], most: number): string[] {
  const shown = lines.slice(0, most).map((line) => `${mark} ${short(line)}`);
  return lines.length > most ? [...shown, `${mark} … ${lines.length - most} more`] : shown;
}

function short(line: string): string {
  return cutText(line, longestLine);
}

function refsOf(snapshot: string): string[] {
  return snapshot.match(/\[ref=\w+\]/g) ?? [];
}

/** A dialog often comes last on the page and stands before all else, so its lines are read first. */
function linesOf(snapshot: string): string[] {
  const inDialog: string[] = [];
  const others: string[] = [];
  let depth = Infinity;
  for (const line of snapshot.split('\n')) {
    const indent = line.search(/\S/);
    if (indent <= depth) depth = /^\s*- '?(alert)?dialog\b/.test(line) ? indent : Infinity;
    (depth < Infinity ? inDialog : others).push(line);
  }
  return [...inDialog, ...others].map((line) => line.trim().replace(/^- /, '')).filter(Boolean);
}

function withoutFragment(address: string): string {
  return tryParseUrl(address)?.href.replace(/#.*/s, '') ?? address;
}
