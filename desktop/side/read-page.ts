import { findLines } from '../../common/browser/find-lines.ts';
import type { SideAnswer } from '../../common/browser/side-answer.ts';
import type { SideRequest } from '../../common/browser/side-request.ts';
import { compareLooks } from './reading/compare-looks.ts';
import { searchedLetters, takeSnapshot } from './reading/take-snapshot.ts';
import type { SideTab } from './session/side-tab.ts';
import type { SideWork } from './side-work.ts';
import { tabFacts } from './tab-facts.ts';

/** The page as a whole, whatever the agent knows of it. */
export async function readAnew(tab: SideTab, request: SideRequest, { memory }: SideWork): Promise<SideAnswer> {
  const { snapshot, look, human } = await takeSnapshot(tab);
  memory.keepLook(request, tab, look);
  return {
    ok: true,
    ...tabFacts(tab),
    title: look.title,
    text: snapshot.lines.join('\n'),
    ...(human && { humanCheck: true }),
  };
}

/** What changed since the agent looked last; the whole page where that says more. */
export async function readChanges(tab: SideTab, request: SideRequest, { memory }: SideWork): Promise<SideAnswer> {
  const before = memory.lookOf(request, tab);
  const { snapshot, look, human } = await takeSnapshot(tab);
  memory.keepLook(request, tab, look);
  const { text, full } = compareLooks(before, look);
  const news = full ? { ...(text && { changes: text }), text: snapshot.lines.join('\n') } : { changes: text };
  return { ok: true, ...tabFacts(tab), title: look.title, ...news, ...(human && { humanCheck: true }) };
}

export async function findOnPage(tab: SideTab, { query = '' }: SideRequest): Promise<SideAnswer> {
  const { snapshot, human } = await takeSnapshot(tab, searchedLetters);
  const { lines, more } = findLines(snapshot.lines, query);
  const found = [...lines, ...(more > 0 ? [`… ${more} more – use more words`] : [])].join('\n');
  const text = found || `Nothing on the page matches ${JSON.stringify(query)}.`;
  return { ok: true, ...tabFacts(tab), text, ...(human && { humanCheck: true }) };
}

/** What the agent's steps changed, or what the page asks instead. */
export async function readAfterSteps(tab: SideTab, request: SideRequest, work: SideWork): Promise<Partial<SideAnswer>> {
  const { dialog, hidden, cdp } = tab;
  if (dialog) {
    const message = JSON.stringify(hidden.redact(dialog.message, cdp.mainUrl));
    return { changes: `Dialog: ${dialog.type} ${message} – press Enter to accept or Escape to dismiss it.` };
  }
  return readChanges(tab, request, work).catch(() => ({}));
}
