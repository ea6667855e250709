import { isHumanCheckPage } from '../../../common/browser/human-check.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { SideTab } from '../session/side-tab.ts';
import type { Look } from './compare-looks.ts';
import { requireAnswering } from './dialog-error.ts';
import { markSecrets } from './hidden-fields.ts';
import { readPageTree } from './read-page-tree.ts';
import { longestSnapshot, type Snapshot, snapshotText } from './snapshot-text.ts';

/** `longest` for a snapshot in which something is to be found. */
export const searchedLetters = 300_000;
const mostRefs = 20_000;

export interface TakenSnapshot {
  snapshot: Snapshot;
  look: Look;
  /** The page asks for a person. */
  human: boolean;
}

export async function takeSnapshot(tab: SideTab, longest = longestSnapshot): Promise<TakenSnapshot> {
  requireAnswering(tab);
  const { cdp, hidden, doc } = tab;
  await tab.refreshHidden();
  const tree = await readPageTree(cdp, longest);
  if (tree.root) await markSecrets(tree.root, hidden);
  const snapshot = snapshotText({ ...tree, longest, redact: (text, { url }) => hidden.redactWords(text, url) });
  if (tab.doc === doc) for (const [ref, shown] of snapshot.refs) tab.refs.set(ref, shown);
  keepNewest(tab.refs, mostRefs);
  const url = hidden.redact(cdp.mainUrl, cdp.mainUrl);
  // The tab hears of a new title later than the page.
  const title = hidden.redact(tree.root?.name || cdp.tab.state.title, cdp.mainUrl);
  const human = isHumanCheckPage({ url, title, snapshot: snapshot.lines.join('\n') });
  return { snapshot, look: { lines: snapshot.lines, url, title, doc }, human };
}
