import { isHumanCheckPage } from '../../../common/browser/human-check.ts';
import { retold } from '../../../common/browser/told-text.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import { noteRead } from './as-read.ts';
import type { Look } from './compare-looks.ts';
import { requireAnswering } from './dialog-error.ts';
import { markSecrets } from './hidden-fields.ts';
import type { ReadDocument } from './page-node.ts';
import { readPageTree } from './read-page-tree.ts';
import { longestSnapshot, type Snapshot, snapshotText } from './snapshot-text.ts';

/** `longest` for a snapshot in which something is to be found. */
export const searchedLetters = 300_000;
const mostRefs = 20_000;
const attempts = 3;

type Reads = 'page' | 'part' | 'nothing';

export interface TakenSnapshot {
  snapshot: Snapshot;
  look: Look;
  /** The page asks for a person. */
  human: boolean;
}

/** `reads`: how much of it the agent gets to read. */
export async function takeSnapshot(
  open: OpenTab,
  longest = longestSnapshot,
  reads: Reads = 'page',
): Promise<TakenSnapshot> {
  const { tab } = open;
  for (let left = attempts; ; left--) {
    requireAnswering(open);
    const { doc } = tab;
    const taken = await readOnce(open, longest, reads).catch((error: unknown) => {
      if (tab.doc === doc || left === 1) throw error;
      return undefined;
    });
    // The page may move on while it is read.
    if (taken && (tab.doc === doc || left === 1)) return taken;
  }
}

async function readOnce(open: OpenTab, longest: number, reads: Reads): Promise<TakenSnapshot> {
  const { tab, view } = open;
  const { cdp, hidden, doc } = tab;
  await Promise.all([tab.refreshHidden(), reads !== 'nothing' && noteRead(open, reads)]);
  const tree = await readPageTree(open, longest);
  const doubtful = tree.root && (await markSecrets(tree.root, hidden));
  const tell = (text: string, { page }: ReadDocument) =>
    retold((shown) => doubtful?.redactWords(shown) ?? shown, view.text(text, page, 'redactWords'));
  const snapshot = snapshotText({ ...tree, longest, tell });
  if (tab.doc === doc) for (const [ref, shown] of snapshot.refs) tab.refs.set(ref, shown);
  keepNewest(tab.refs, mostRefs);
  const { lines } = snapshot;
  const url = view.address(cdp.pathOf(cdp.mainFrame));
  // The tab hears of a new title later than the page.
  const title = open.text(tree.root?.name || cdp.tab.state.title);
  // Many pages have a frame called so that asks nothing of anybody; what a frame does ask stands in lines of its own.
  const asked = lines.filter((line) => !/^\s*- iframe/.test(line)).join('\n');
  return { snapshot, look: { lines, url, title, doc }, human: isHumanCheckPage({ url, title, snapshot: asked }) };
}
