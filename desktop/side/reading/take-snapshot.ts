import { isHumanCheckPage } from '../../../common/browser/human-check.ts';
import { retold } from '../../../common/browser/told-text.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import { SideError } from '../session/side-error.ts';
import { useDomain } from '../session/use-domain.ts';
import { noteRead } from './as-read.ts';
import type { Look } from './compare-looks.ts';
import { requireAnswering } from './dialog-error.ts';
import { markSecrets } from './hidden-fields.ts';
import { type PageNode, type ReadDocument, readNode } from './page-node.ts';
import { longestSnapshot, type Snapshot, snapshotText } from './snapshot-text.ts';

/** `longest` for a snapshot in which something is to be found. */
export const searchedLetters = 300_000;
const mostRefs = 20_000;
const attempts = 3;

/** So many elements are asked about at a time. */
const atOnce = 50;
/** The entries of a longer list are asked for one by one. */
const mostChildren = 1000;
const deepest = 200;
const longestMs = 20_000;
const innerFrameMs = 2000;
const frames = ['iframe', 'iframepresentational', 'pluginobject', 'embeddedobject'];
/** Nothing below these is ever shown. */
const leaves = ['statictext', 'inlinetextbox', 'textbox', 'searchbox', 'spinbutton', 'slider'];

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

interface PageTree {
  root?: PageNode;
  isWhole: boolean;
}

interface Unread {
  node: PageNode;
  depth: number;
  /** Of a long list: what is still to be asked for. */
  ids?: string[];
}

/**
 * Reads a page from its top until there is enough to fill `letters`. The browser needs seconds to tell all of a large
 * page at once, and both the page and this process would stand still meanwhile.
 */
async function readPageTree(open: OpenTab, letters: number): Promise<PageTree> {
  const reading = new TreeReading(open);
  try {
    return await reading.read(letters);
  } finally {
    reading.end();
  }
}

class TreeReading {
  readonly #releases = new Map<DevtoolsSession, () => void>();

  readonly #top: DevtoolsSession;

  constructor(private readonly open: OpenTab) {
    this.#top = open.tab.cdp;
  }

  async read(letters: number): Promise<PageTree> {
    const root = await this.#rootOf(this.#top, this.#top.mainFrame);
    const until = performance.now() + longestMs;
    // The next one comes last.
    const unread: Unread[] = root ? [{ node: root, depth: 0 }] : [];
    for (let read = 0; unread.length > 0 && read < letters && performance.now() < until; ) {
      const next = unread.splice(-atOnce).reverse();
      const found = await Promise.all(next.map((one) => this.#within(one)));
      for (const { node } of next) read += node.isIgnored ? 0 : node.name.length + 10;
      unread.push(...found.flat().reverse());
    }
    return { root, isWhole: unread.length === 0 };
  }

  end(): void {
    for (const release of this.#releases.values()) release();
  }

  async #within({ node, depth, ids }: Unread): Promise<Unread[]> {
    const isRead = node.children !== undefined && !ids;
    if (isRead || depth >= deepest || (leaves.includes(node.role) && !node.isIgnored)) return [];
    const below = (nodes: PageNode[]) => nodes.map((child) => ({ node: child, depth: depth + 1 }));
    const { nodes } = node.of;
    if (ids || node.childIds.length > mostChildren) {
      const [asked, left] = [(ids ?? node.childIds).slice(0, atOnce), (ids ?? node.childIds).slice(atOnce)];
      const found = (await Promise.all(asked.map((id) => this.#one(node.of, id)))).flatMap((one) => one ?? []);
      node.children = [...(node.children ?? []), ...found];
      return [...below(found), ...(left.length > 0 ? [{ node, depth, ids: left }] : [])];
    }
    if (frames.includes(node.role)) {
      node.children = [];
      const read = this.#frameIn(node).then((inner) => {
        if (inner) node.children = [inner];
      });
      await waitAtMost(innerFrameMs, read).catch(() => {});
    } else {
      if (!node.childIds.every((id) => nodes.has(id))) await this.#childrenOf(node);
      node.children = node.childIds.flatMap((id) => nodes.get(id) ?? []);
    }
    return below(node.children);
  }

  async #rootOf(session: DevtoolsSession, frame: string): Promise<PageNode | undefined> {
    if (!this.#releases.has(session)) {
      this.#releases.set(session, await useDomain(session, 'Accessibility'));
    }
    const { node } = await session.raw('Accessibility.getRootAXNode', { frameId: frame });
    return add(asObject(node), { session, frame, page: session.pathOf(frame), nodes: new Map() });
  }

  /** The page within a frame, which another process may draw. */
  async #frameIn(owner: PageNode): Promise<PageNode | undefined> {
    const { element: backendNodeId, of } = owner;
    const { node } = await of.session.raw('DOM.describeNode', { backendNodeId });
    const frame = asText(asObject(node).frameId);
    const session = this.#top.sessionOf(frame);
    if (!session) return undefined;
    owner.closedSite = this.open.closedFrame(session, frame);
    return owner.closedSite === undefined ? this.#rootOf(session, frame) : undefined;
  }

  async #childrenOf({ id, of }: PageNode): Promise<void> {
    const asked = of.session.raw('Accessibility.getChildAXNodes', { id, frameId: of.frame });
    const { nodes } = await orNothing(asked);
    for (const raw of asObjects(nodes)) add(raw, of);
  }

  async #one(of: ReadDocument, id: string): Promise<PageNode | undefined> {
    // A negative one is no element, but a piece of how it is drawn.
    if (Number(id) <= 0) return undefined;
    const options = { backendNodeId: Number(id), fetchRelatives: false };
    const { nodes } = await orNothing(of.session.raw('Accessibility.getPartialAXTree', options));
    const [raw] = asObjects(nodes);
    return raw && add(raw, of);
  }
}

function add(raw: JsonObject, of: ReadDocument): PageNode {
  const node = readNode(raw, of);
  of.nodes.set(node.id, node);
  return node;
}

/** An element may be gone before it is asked about. */
function orNothing(asked: Promise<JsonObject>): Promise<JsonObject> {
  return asked.catch((error: unknown) => {
    if (error instanceof SideError) throw error;
    return {};
  });
}
