import { findLines } from '../../common/browser/find-lines.ts';
import type { SideAnswer } from '../../common/browser/side-answer.ts';
import type { SideRequest } from '../../common/browser/side-request.ts';
import { retold, toldLines } from '../../common/browser/told-text.ts';
import type { OpenTab } from './guard/open-tab.ts';
import { noteSeen } from './reading/as-read.ts';
import { compareLooks } from './reading/compare-looks.ts';
import { searchedLetters, takeSnapshot } from './reading/take-snapshot.ts';
import type { SideWork } from './side-work.ts';
import { tabFacts } from './tab-facts.ts';

/** The page as a whole, whatever the agent knows of it. */
export async function readAnew(open: OpenTab, request: SideRequest, { memory }: SideWork): Promise<SideAnswer> {
  const { snapshot, look, human } = await takeSnapshot(open);
  memory.keepLook(request, open.tab, look);
  return {
    ok: true,
    ...tabFacts(open),
    title: look.title,
    text: toldLines(snapshot.lines),
    ...(human && { humanCheck: true }),
  };
}

/** What changed since the agent looked last; the whole page where that says more. */
export async function readChanges(open: OpenTab, request: SideRequest, { memory }: SideWork): Promise<SideAnswer> {
  const before = memory.lookOf(request, open.tab);
  const { snapshot, look, human } = await takeSnapshot(open);
  memory.keepLook(request, open.tab, look);
  const { text, full } = compareLooks(before, look);
  const news = full ? { ...(text && { changes: text }), text: toldLines(snapshot.lines) } : { changes: text };
  return { ok: true, ...tabFacts(open), title: look.title, ...news, ...(human && { humanCheck: true }) };
}

export async function findOnPage(open: OpenTab, { query = '', forStep }: SideRequest): Promise<SideAnswer> {
  const { snapshot, human } = await takeSnapshot(open, searchedLetters, forStep ? 'nothing' : 'part');
  const find = (outline: string) => {
    const { lines, more } = findLines(outline.split('\n'), query);
    return [...lines, ...(more > 0 ? [`… ${more} more – use more words`] : [])].join('\n');
  };
  const none = () => `Nothing on the page matches ${JSON.stringify(query)}.`;
  const text = retold(find, toldLines(snapshot.lines)) || retold(none);
  if (!forStep) await noteSeen(open, text.match(/(?<=\[ref=)\w+/g) ?? []);
  return { ok: true, ...tabFacts(open), text, ...(human && { humanCheck: true }) };
}

/** What the agent's steps changed, or what the page asks instead. */
export async function readAfterSteps(
  open: OpenTab,
  request: SideRequest,
  work: SideWork,
): Promise<Partial<SideAnswer>> {
  const { dialog } = open.tab;
  if (dialog) {
    const asks = (message: string) =>
      `Dialog: ${dialog.type} ${JSON.stringify(message)} – press Enter to accept or Escape to dismiss it.`;
    return { changes: retold(asks, open.text(dialog.message)) };
  }
  return readChanges(open, request, work).catch(() => ({}));
}
