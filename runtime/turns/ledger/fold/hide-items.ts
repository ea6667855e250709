import type { Services } from '../../../services.ts';
import { type ContextItem, totalCost } from '../context-item.ts';
import { FoldView } from './fold-view.ts';

export const maxHideIds = 100;

export interface HidePick {
  hide?: readonly string[];
  hideBefore?: string;
  keep?: readonly string[];
}

/** What one fold has done so far. */
export class FoldReport {
  readonly said: string[] = [];
  readonly refused: string[] = [];
  savedTokens = 0;
  hidden = 0;
}

export function hideItems(view: FoldView, { hide = [], hideBefore, keep = [] }: HidePick, report: FoldReport): void {
  if (hideBefore) hideOlder(view, hideBefore, keep, report);
  const named = new Set<ContextItem>();
  for (const value of hide.slice(0, maxHideIds)) {
    const item = view.resolve(value);
    const problem =
      typeof item === 'string' ? item : item.state === 'hidden' ? 'hidden already' : view.foldBlocker(item);
    if (problem) report.refused.push(`${value} (${problem})`);
    else if (typeof item !== 'string') named.add(item);
  }
  if (named.size > 0) report.said.push(`hidden: ${hideAll(view, [...named], report).join(', ')}`);
}

/** For a part that starts from a copy of its parent's thread. Gives the number of items hidden. */
export function hideInCopy(services: Services, agentId: string, thread: string, pick: HidePick): number {
  const report = new FoldReport();
  hideItems(new FoldView(services, agentId, thread, { copy: true }), pick, report);
  return report.hidden;
}

/** What of the pick names nothing in the thread that is copied for a part, and so hides nothing there. */
export function unknownItems(
  services: Services,
  agentId: string,
  thread: string,
  { hide = [], hideBefore, keep = [] }: HidePick,
): string[] {
  const view = new FoldView(services, agentId, thread, { copy: true });
  return [...hide, ...(hideBefore ? [hideBefore] : []), ...keep].flatMap((value) => {
    const item = view.resolve(value);
    return typeof item === 'string' ? `${value} (${item})` : [];
  });
}

function hideOlder(view: FoldView, value: string, keep: readonly string[], report: FoldReport): void {
  const border = view.resolve(value);
  if (typeof border === 'string') {
    report.refused.push(`${value} (${border})`);
    return;
  }
  const kept = new Set<ContextItem>();
  for (const id of keep) {
    const item = view.resolve(id);
    if (typeof item === 'string') {
      report.refused.push(`all before ${border.itemId} (keep ${id}: ${item})`);
      return;
    }
    kept.add(item);
  }
  const older = view
    .foldable()
    .filter((item) => item.order < border.order && item.state !== 'hidden' && !kept.has(item));
  if (older.length === 0) {
    report.said.push(`nothing to hide before ${border.itemId}`);
    return;
  }
  const ids = hideAll(view, older, report);
  const but = keep.length > 0 ? `, kept ${keep.join(', ')}` : '';
  report.said.push(`hidden ${ids.length} items before ${border.itemId} (${ids[0]}…${ids.at(-1)})${but}`);
}

function hideAll(view: FoldView, items: ContextItem[], report: FoldReport): string[] {
  view.mark(items.map(({ itemId }) => ({ itemId, state: 'hidden' })));
  report.savedTokens += totalCost(items);
  report.hidden += items.length;
  return items.map(({ itemId }) => itemId);
}
