import { humanId } from '../../../../common/ids.ts';
import { tokensForChars } from '../../../engines/shared/tokens-for-chars.ts';
import { type ContextItem, currentCost } from '../context-item.ts';
import { withArguments } from '../original.ts';
import { condenseProblem } from './condense-problem.ts';
import type { FoldView } from './fold-view.ts';
import { FoldReport, type HidePick, hideItems } from './hide-items.ts';
import { writeHandover } from './write-handover.ts';

interface FoldRequest extends HidePick {
  condense?: readonly { id: string; text: string }[];
  handover?: string;
}

/** The agent's own fold. Refusals are part of the answer. */
export function foldContext(view: FoldView, runId: string, { condense = [], handover, ...pick }: FoldRequest): string {
  const report = new FoldReport();
  const { said, refused } = report;
  hideItems(view, pick, report);

  const condensed: string[] = [];
  for (const { id, text } of condense) {
    const item = view.resolve(id);
    const problem = typeof item === 'string' ? item : condenseItem(view, item, text.trim(), report);
    if (problem) refused.push(`${id} (${problem})`);
    else if (typeof item !== 'string') condensed.push(item.itemId);
  }
  if (condensed.length > 0) said.push(`condensed: ${condensed.join(', ')}`);

  const checkpoints = handover?.trim() ? writeHandover(view, runId, handover) : [];
  if (checkpoints.length > 0) said.push(`hand-over: ${checkpoints.join(', ')} (kept whole)`);
  if (refused.length > 0) said.push(`left as they are: ${refused.join('; ')}`);
  if (said.length === 0) return 'context.fold needs hide, hideBefore, condense or handover.';

  if (report.savedTokens > 0) {
    said.push(
      `About ${report.savedTokens} tokens less in my context from my next turn on; context.restore brings any of them back.`,
    );
  }
  const big = view.biggest().map(({ itemId, tokens }) => `${itemId} ${tokens}t`);
  return [...said, big.length > 0 ? `Still big: ${big.join(', ')}.` : 'Nothing big is left in full.'].join('\n');
}

/** Gives the problem, if there is one. */
function condenseItem(view: FoldView, item: ContextItem, short: string, report: FoldReport): string | undefined {
  const { ledger, secrets } = view.services;
  const original = ledger.original(view.agentId, view.thread, item.itemId);
  const problem =
    view.foldBlocker(item) ??
    original?.withheld ??
    (!original || original.pruned ? 'its original is gone' : condenseProblem(withArguments(original), short));
  if (problem) return problem;

  const line = view.lineOf(item);
  const isPersons = line?.authorId === humanId && line.authorKind === 'human';
  const condensed = `${isPersons ? "Keywords (not the person's words): " : ''}${secrets.redact(short)}`;
  view.mark([{ itemId: item.itemId, state: 'condensed', condensed }]);
  report.savedTokens += currentCost(item) - tokensForChars(condensed.length);
  return undefined;
}
