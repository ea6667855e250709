import { addressMatcher } from '../../../common/browser/address-matcher.ts';
import type { SideWait } from '../../../common/browser/side-request.ts';
import { retold, type ToldText, told } from '../../../common/browser/told-text.ts';
import { deferred } from '../../../common/deferred.ts';
import { errorText } from '../../../common/errors.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import { shownText } from '../../../common/in-page/shown-text.ts';
import { asObject, asText } from '../../../common/json.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import type { SidePage } from '../page/side-page.ts';
import type { SideTab } from '../session/side-tab.ts';

export type WaitAnswer = { ok: true; note: ToldText } | { ok: false; error: ToldText };

const usualMs = 10_000;
const longestMs = 30_000;
const quietMs = 500;
const frameMs = 2000;

/** By tab and agent, what ends its waits and steps. */
const running = new WeakMap<SideTab, Map<string, Set<() => void>>>();

/** Ends all that this agent waits for and does on the tab. */
export function cancelWork(tab: SideTab, worker: string): void {
  for (const cancel of [...(running.get(tab)?.get(worker) ?? [])]) cancel();
}

/** Until all that was asked for holds at the same time. */
export async function waitForPage(open: OpenTab, wait: SideWait, worker: string): Promise<WaitAnswer> {
  try {
    return await new PageWait(open, wait).run(worker);
  } catch (error) {
    return { ok: false, error: open.failure(errorText(error)) };
  }
}

class PageWait {
  private readonly tab: SideTab;
  readonly #doc: number;
  readonly #url: string;
  readonly #matches: (address: string) => boolean;
  readonly #met = deferred<WaitAnswer>();
  #changed = false;
  #activeAt = performance.now();
  #quietTimer?: NodeJS.Timeout;
  #checking = false;
  #checksAgain = false;

  constructor(
    private readonly open: OpenTab,
    private readonly wait: SideWait,
  ) {
    const { tab } = open;
    this.tab = tab;
    this.#doc = tab.doc;
    this.#url = tab.cdp.mainUrl;
    this.#matches = wait.url ? addressMatcher(wait.url) : () => true;
  }

  async run(worker: string): Promise<WaitAnswer> {
    const { tab, wait } = this;
    const { text, gone, change, idle, timeoutMs = usualMs } = wait;
    if (!change && !idle && (await this.#holds()))
      return { ok: true, note: told`Already true: ${describe(wait, false)}.` };

    const limitMs = Math.min(timeoutMs, longestMs);
    const late = told`Waited ${retold(() => (limitMs / 1000).toFixed(1))} s – ${describe(wait, true)}.`;
    const end = (answer: WaitAnswer) => this.#met.resolve(answer);
    const cancel = () => end({ ok: false, error: told`Stopped.` });
    const watches = Boolean(text || gone || change || idle);
    const stops = [
      onCancel(tab, worker, cancel),
      tab.onMutation(() => {
        this.#changed = true;
      }),
      tab.onEvent(() => {
        this.#changed ||= tab.doc !== this.#doc;
        this.#active();
      }),
    ];
    const limit = setTimeout(end, limitMs, { ok: false, error: late });
    if (watches) tab.watch(true);
    this.#active();
    try {
      return await this.#met.promise;
    } finally {
      clearTimeout(limit);
      clearTimeout(this.#quietTimer);
      for (const stop of stops) stop();
      if (watches) tab.watch(false);
    }
  }

  #active(): void {
    this.#activeAt = performance.now();
    clearTimeout(this.#quietTimer);
    if (this.wait.idle) this.#quietTimer = setTimeout(() => void this.#check(), quietMs + 20);
    void this.#check();
  }

  async #check(): Promise<void> {
    this.#checksAgain = this.#checking;
    if (this.#checking) return;
    this.#checking = true;
    const holds = await this.#holds();
    this.#checking = false;
    if (holds) this.#met.resolve({ ok: true, note: told`Now ${describe(this.wait, false)}.` });
    else if (this.#checksAgain) void this.#check();
  }

  async #holds(): Promise<boolean> {
    const { tab, wait } = this;
    const { mainUrl } = tab.cdp;
    if (!this.#matches(tab.hidden.redact(mainUrl, mainUrl))) return false;
    if (wait.change && !this.#changed && mainUrl === this.#url) return false;
    if (wait.idle && !this.#isQuiet()) return false;
    if (wait.text && (await shows(this.open, wait.text)) !== true) return false;
    return !wait.gone || (await shows(this.open, wait.gone)) === false;
  }

  #isQuiet(): boolean {
    const { navigating, network } = this.tab;
    return !navigating && performance.now() - this.#activeAt >= quietMs && network.inflight(network.latest()) === 0;
  }
}

/** Gives the function that ends it. */
export function onCancel(tab: SideTab, worker: string, cancel: () => void): () => void {
  const agents = running.get(tab) ?? new Map<string, Set<() => void>>();
  const cancels = agents.get(worker) ?? new Set();
  running.set(tab, agents.set(worker, cancels.add(cancel)));
  return () => {
    cancels.delete(cancel);
    if (cancels.size === 0) agents.delete(worker);
  };
}

/** Nothing while it can't be read; frames that hang, or are closed to the agent, show nothing. */
async function shows(open: OpenTab, text: string): Promise<boolean | undefined> {
  const { tab } = open;
  if (tab.dialog) return undefined;
  const look = async (session: SideTab['cdp']) => {
    let found: boolean | undefined;
    const read = async () => {
      found = await showsAgents(tab, session, text.toLowerCase());
    };
    await waitAtMost(
      frameMs,
      read().catch(() => {}),
    );
    return found;
  };
  const sessions = tab.cdp.all().filter((session) => open.closedFrame(session, session.mainFrame) === undefined);
  const [page, ...frames] = sessions.map(look);
  return (await page) || (await Promise.all(frames)).includes(true) || page;
}

/**
 * Looked for in the page, which may hold much text. What stands in a secret field counts as not there, or an agent could
 * guess it letter by letter.
 */
async function showsAgents(tab: SideTab, session: SideTab['cdp'], wanted: string): Promise<boolean> {
  const { hidden } = tab;
  const url = session.siteOf(session.mainFrame);
  const look = () => session.inWorld(pageScript(findText, wanted, hidden.valuesAt(url).length > 0, shownText));
  if ((await look()) === false) return false;
  // What it shows of its frames may be a secret of theirs.
  await tab.refreshHidden();
  const found = await look();
  if (typeof found === 'boolean') return found;
  const { shown, secrets } = asObject(found);
  hidden.learn(Array.isArray(secrets) ? secrets : [], url);
  return hidden.redact(asText(shown), url).toLowerCase().includes(wanted);
}

/** Runs in the page. Gives all it shows, and what stands in its secret fields at this moment, where that decides. */
function findText(
  wanted: string,
  hasSecrets: boolean,
  shownIn: typeof shownText,
): boolean | { shown: string; secrets: string[] } {
  if (!document.body && document.readyState === 'loading') throw new Error('The page is still to come.');
  const shown = shownIn(document);
  if (!shown.toLowerCase().includes(wanted)) return false;
  const secrets = (globalThis as unknown as { __otSide: SidePage }).__otSide.secrets();
  return secrets.length === 0 && !hasSecrets ? true : { shown, secrets };
}

function describe({ text, gone, url, change, idle }: SideWait, missed: boolean): ToldText {
  const quoted = (given = '') => JSON.stringify(given);
  const parts: [unknown, string, string][] = [
    [text, `the text ${quoted(text)} is on the page`, `the text ${quoted(text)} did not appear`],
    [gone, `the text ${quoted(gone)} is gone`, `the text ${quoted(gone)} did not go`],
    [url, `the address matches ${quoted(url)}`, `the address did not match ${quoted(url)}`],
    [change, 'the page changed', 'the page did not change'],
    [idle, 'the page is quiet', 'the page did not get quiet'],
  ];
  return retold(() => parts.flatMap(([asked, met, miss]) => (asked ? [missed ? miss : met] : [])).join(', '));
}
