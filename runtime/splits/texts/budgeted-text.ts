import { cutText, firstChars } from '../../../common/text/cut-text.ts';

const digestHeading = 'What it did on the way:';

interface PartText {
  head: string;
  body: string;
  /** Where the whole body can be read. */
  pointer: string;
  /** What it did on the way, within so many characters. */
  digest?: (budget: number) => string;
}

interface TextSection {
  head?: string;
  parts: PartText[];
}

/**
 * Lays texts out within a budget: all heads, then as much of the bodies as fits, then of the digests. When there are
 * too many for that, the last ones are only counted.
 */
export function budgetedText(title: string, sections: readonly TextSection[], budget: number): string {
  const all = sections.flatMap(({ parts }) => parts);
  const shown = new Set(partsThatFit(title, sections, budget));
  const visible = sections
    .map(({ head, parts }) => ({ head, parts: parts.filter((part) => shown.has(part)) }))
    .filter(({ parts }) => parts.length > 0);
  const left = all.filter((part) => !shown.has(part));
  const tail = left[0] ? [`… ${left.length} more came back, the first of them: ${left[0].pointer}`] : [];

  const layout = (bodies: Map<PartText, string>, digests = new Map<PartText, string>()) =>
    [
      title,
      ...visible.flatMap(({ head, parts }) => [
        ...(head ? [head] : []),
        ...parts.flatMap((part) => {
          const digest = digests.get(part);
          return [part.head, bodies.get(part) ?? '', ...(digest ? [digestHeading, digest] : [])];
        }),
      ]),
      ...tail,
    ].join('\n');

  const parts = [...shown];
  const bodyShares = sharesOf(
    budget - layout(new Map()).length,
    parts.map(({ body }) => body.length),
  );
  const bodies = new Map(parts.map((part, index) => [part, cutBody(part, bodyShares[index] ?? 0)]));
  const text = layout(bodies);

  const around = digestHeading.length + 2;
  const wanted = parts.map(({ digest }) => {
    const length = digest?.(budget).length ?? 0;
    return length > 0 ? length + around : 0;
  });
  const digestShares = sharesOf(budget - text.length, wanted);
  const digests = parts.map((part, index) => {
    const room = (digestShares[index] ?? 0) - around;
    return [part, room > 0 ? (part.digest?.(room) ?? '') : ''] as const;
  });
  return cutText(layout(bodies, new Map(digests)), budget);
}

/** Those that have room for their head and, at the least, for the word on where their body is. */
function partsThatFit(title: string, sections: readonly TextSection[], budget: number): PartText[] {
  const tailRoom = 200;
  const fitting: PartText[] = [];
  let length = title.length;
  for (const { head, parts } of sections) {
    length += (head?.length ?? -1) + 1;
    for (const part of parts) {
      length += part.head.length + Math.min(part.body.length, cutMark(part, part.body.length).length + 1) + 2;
      const isLast = part === sections.at(-1)?.parts.at(-1);
      if (length > budget - (isLast ? 0 : tailRoom)) return fitting;
      fitting.push(part);
    }
  }
  return fitting;
}

function cutBody(part: PartText, share: number): string {
  const { body } = part;
  if (body.length <= share) return body;
  const start = firstChars(body, Math.max(0, share - cutMark(part, body.length).length - 1)).trimEnd();
  return [start, cutMark(part, body.length - start.length)].filter(Boolean).join('\n');
}

function cutMark({ pointer }: PartText, left: number): string {
  return `… [${left} more characters – ${pointer}]`;
}

/** Divides a room: each gets what it wants, or as much as every other that wants more. */
function sharesOf(room: number, wanted: readonly number[]): number[] {
  const shares = wanted.map(() => 0);
  const smallestFirst = wanted.map((length, index) => ({ length, index })).sort((a, b) => a.length - b.length);
  let left = Math.max(0, room);
  for (const [done, { length, index }] of smallestFirst.entries()) {
    const share = Math.min(length, Math.floor(left / (wanted.length - done)));
    shares[index] = share;
    left -= share;
  }
  return shares;
}
