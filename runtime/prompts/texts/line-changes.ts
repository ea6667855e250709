import { commonLengths, maxLinePairs } from '../../../common/text/common-lengths.ts';

/**
 * What changed between two texts, as "was: " and "now: " lines; blank lines and trailing blanks do not count.
 * Nothing when too much changed to compare: the caller then shows the whole text.
 */
export function lineChanges(before: string, after: string): string[] | undefined {
  const [was, now] = withoutCommonEnds(linesOf(before), linesOf(after));
  if (was.length * now.length > maxLinePairs) return undefined;
  const common = commonLengths(keysOf(was), keysOf(now));
  const changes: string[] = [];
  let added: string[] = [];
  const endRun = () => {
    for (const line of added) changes.push(line);
    added = [];
  };
  for (let i = 0, j = 0; i < was.length || j < now.length; ) {
    const [old, next] = [was[i], now[j]];
    if (old?.key === next?.key) {
      endRun();
      i++;
      j++;
    } else if (old && (!next || common(i + 1, j) >= common(i, j + 1))) {
      changes.push(`was: ${old.text}`);
      i++;
    } else {
      added.push(`now: ${next?.text}`);
      j++;
    }
  }
  endRun();
  return changes;
}

interface Line {
  text: string;
  key: string;
}

function linesOf(whole: string): Line[] {
  return whole
    .split('\n')
    .map((text) => ({ text, key: text.trimEnd() }))
    .filter(({ key }) => key);
}

const keysOf = (lines: Line[]) => lines.map(({ key }) => key);

function withoutCommonEnds(a: Line[], b: Line[]): [Line[], Line[]] {
  const shorter = Math.min(a.length, b.length);
  let [head, tail] = [0, 0];
  while (head < shorter && a[head]?.key === b[head]?.key) head++;
  while (head + tail < shorter && a.at(-1 - tail)?.key === b.at(-1 - tail)?.key) tail++;
  return [a.slice(head, a.length - tail), b.slice(head, b.length - tail)];
}
