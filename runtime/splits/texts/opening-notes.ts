import type { SplitGroup, SplitPart } from '../../../common/records/split.ts';
import type { Services } from '../../services.ts';
import type { PartNote } from '../split-facts.ts';
import { toolResultsText } from './results-text.ts';

/** What a part's turn reads first: its brief, and the results of the parts that it builds on. */
export function openingNotes(
  services: Services,
  group: SplitGroup,
  part: SplitPart,
  parts: readonly SplitPart[],
): PartNote[] {
  const at = group.startedAt ?? part.createdAt;
  const before = parts.filter(({ idx }) => part.after.includes(idx));
  return [
    { at, text: `My part #${part.idx} of ${part.of} – ${part.title}\n${part.brief}` },
    ...(before.length > 0 ? [{ at, text: toolResultsText(services, group, before) }] : []),
  ];
}
