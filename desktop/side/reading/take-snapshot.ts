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
const attempts = 3;

export interface TakenSnapshot {
  snapshot: Snapshot;
  look: Look;
  /** The page asks for a person. */
  human: boolean;
}

export async function takeSnapshot(tab: SideTab, longest = longestSnapshot): Promise<TakenSnapshot> {
  for (let left = attempts; ; left--) {
    requireAnswering(tab);
    const { doc } = tab;
    const taken = await readOnce(tab, longest).catch((error: unknown) => {
      if (tab.doc === doc || left === 1) throw error;
      return undefined;
    });
    // The page may move on while it is read.
    if (taken && (tab.doc === doc || left === 1)) return taken;
  }
}

async function readOnce(tab: SideTab, longest: number): Promise<TakenSnapshot> {
  const { cdp, hidden, doc } = tab;
  await tab.refreshHidden();
  const tree = await readPageTree(cdp, longest);
  const doubtful = tree.root && (await markSecrets(tree.root, hidden));
  const redact = (text: string, { url }: { url: string }) => {
    const shown = hidden.redactWords(text, url);
    return doubtful?.redactWords(shown) ?? shown;
  };
  const snapshot = snapshotText({ ...tree, longest, redact });
  if (tab.doc === doc) for (const [ref, shown] of snapshot.refs) tab.refs.set(ref, shown);
  keepNewest(tab.refs, mostRefs);
  const { lines } = snapshot;
  const url = hidden.redact(cdp.mainUrl, cdp.mainUrl);
  // The tab hears of a new title later than the page.
  const title = hidden.redact(tree.root?.name || cdp.tab.state.title, cdp.mainUrl);
  // Many pages have a frame called so that asks nothing of anybody; what a frame does ask stands in lines of its own.
  const asked = lines.filter((line) => !/^\s*- iframe/.test(line)).join('\n');
  return { snapshot, look: { lines, url, title, doc }, human: isHumanCheckPage({ url, title, snapshot: asked }) };
}
