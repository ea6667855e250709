import type { SplitGroup, SplitPart } from '../../../common/records/split.ts';
import type { Services } from '../../services.ts';
import { splitLimits } from '../split-limits.ts';
import { partAnswer } from './answer.ts';

export interface ShownGroup {
  group: SplitGroup;
  /** All of them, in their order. */
  parts: readonly SplitPart[];
  /** Those whose results the text brings. */
  shown: readonly SplitPart[];
}

/** The steps of a part, within so many characters. */
export type StepDigest = (part: SplitPart, budget: number) => string;

/** What parts bring back to their origin. */
export function resultsText(
  services: Services,
  groups: readonly ShownGroup[],
  _digest: StepDigest,
  budget: number = splitLimits.resultChars,
): string {
  return groups
    .map(({ group, shown }) => toolResultsText(services, group, shown))
    .join('\n')
    .slice(0, budget);
}

/** The whole results of a group, or of its part `idx`. */
export function toolResultsText(
  services: Services,
  group: SplitGroup,
  parts: readonly SplitPart[],
  idx?: number,
): string {
  const runs = services.runs.listBySplit(parts.map(({ id }) => id));
  const lines = parts
    .filter((part) => part.idx === (idx ?? part.idx))
    .flatMap((part) => {
      const run = runs.get(part.id)?.at(-1);
      return [
        `### #${part.idx} ${part.title} – ${part.status}`,
        (run && partAnswer(services, run)) ?? '(no result text)',
      ];
    });
  return [`## ${group.goal} (group ${group.id})`, ...lines].join('\n');
}
