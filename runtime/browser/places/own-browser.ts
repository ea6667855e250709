import { hostOfPage } from '../../../common/browser/agent-view.ts';
import { findLines } from '../../../common/browser/find-lines.ts';
import { retold, type ToldText, told, toldLines } from '../../../common/browser/told-text.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { surfaceName } from '../../../common/pointer/surface.ts';
import { firstChars, firstLine } from '../../../common/text/cut-text.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { careOf } from '../../security/secrets/kind-rules.ts';
import { approveReceiver } from '../../security/secrets/tools/approve-receiver.ts';
import { maskText } from '../../tools/pipeline/masking.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { commitCheck } from '../act/commit-check.ts';
import { type ToolStep, targetOf, toBrowserStep } from '../act/step-fields.ts';
import { isSiteOpen } from '../person/pass-site.ts';
import { noteSeen } from '../reading/as-read.ts';
import { toldAddress } from '../reading/page-look.ts';
import type { BatchResult, BrowserUse, PageState } from '../reading/page-state.ts';
import { readFieldFor } from '../reading/read-field-value.ts';
import { holdsSecret } from '../reading/secret-fields.ts';
import { type BrowserId, browserOfTurn, isApart, useOf } from '../sessions/whose-browser.ts';
import { waitForPage } from '../waits/wait-for-page.ts';
import type { BrowserPlace, LogWish, StepsCall, Wish } from './browser-place.ts';
import { enterOwnTab, passOwnPage } from './enter-own-tab.ts';

/** A search reads further than an agent is shown. */
const searchedChars = 500_000;
const longestRunMs = 30_000;
const longestValue = 4000;
const secretThere =
  'This page has a password or another secret in it, so no script runs here until it is loaded anew (browser.act reload). I read it with browser.find or browser.snapshot.';

/** The browser that the agent has in its turn, for one call of a tool. */
export class OwnBrowser implements BrowserPlace {
  readonly longestWaitMs = Infinity;

  readonly #id: BrowserId;

  constructor(private readonly context: ToolContext) {
    this.#id = browserOfTurn(context.services, context);
  }

  async open(page: Wish<'open'>) {
    const state = await this.#arrived(await this.#browsers.open(this.#id, { ...page, use: this.#use }));
    return { ...state, text: state.refused ?? state.snapshot };
  }

  async snapshot(wanted?: string) {
    const { tab } = await enterOwnTab(this.context, wanted);
    const state = await this.#browsers.snapshot(this.#id, { tab, use: this.#use });
    return { ...state, text: state.snapshot };
  }

  async screenshot(wish: Wish<'screenshot'>) {
    const mask = (text: string) => maskText(this.context.services, text);
    const { tab } = await enterOwnTab(this.context, wish.tab);
    const { data, ...picture } = await this.#browsers.screenshot(this.#id, { ...wish, tab, use: this.#use, mask });
    return { ...picture, dataBase64: Buffer.from(data).toString('base64') };
  }

  async extract({ tab: wanted, ...wish }: Wish<'extract'>) {
    const { snapshot, tab } = await this.#tab(wanted);
    return { ...(await this.#browsers.extract(this.#id, { tab, ...wish })), snapshot };
  }

  async field({ ref, allowed, ...wish }: Wish<'field'>) {
    const { session, page, tab } = await this.#tab(wish.tab);
    await this.#browsers.refreshHidden(session, page);
    const view = session.viewOf(page);
    const read = await readFieldFor(view, page, { ref, allowed }, this.#browsers.timeoutMs);
    return { tab, url: toldAddress(page, view), title: told``, ...read };
  }

  async find(query: string, wanted?: string) {
    const { session, page } = await this.#tab(wanted);
    const state = await this.#browsers.reader.state(session, page, searchedChars);
    const { lines, more } = findLines(state.snapshot.split('\n'), query);
    const shown = lines.map((line) => line.replace(/^- /, ''));
    await noteSeen(
      page,
      lines.flatMap((line) => /\[ref=(\w+)\]/.exec(line)?.[1] ?? []),
    );
    if (more > 0) shown.push(`… ${more} more – narrow the query`);
    return { ...state, text: retold(() => shown.join('\n')), matches: lines.length + more };
  }

  async console(wish: LogWish, wanted?: string) {
    const { logs, view, ...facts } = await this.#logsOf(wanted);
    const lines = logs?.consoleLines(view, wish) ?? [];
    return { ...facts, text: newest(lines, wish.limit), count: lines.length };
  }

  async network({ requestId, pattern, errorsOnly, limit }: Wish<'network'>, wanted?: string) {
    const { logs, view, ...facts } = await this.#logsOf(wanted);
    const wish = { urlPattern: pattern, failedOnly: errorsOnly };
    if (!requestId) return { ...facts, text: newest(logs?.networkLines(view, wish) ?? [], limit) };
    const lines = await logs?.requestLines(requestId, view);
    if (lines) return { ...facts, text: toldLines(lines) };
    throw new OstrelError(
      'not_found',
      `No request ${view.text(requestId ?? '', [facts.url])} in this tab's log. List requests with browser.network.`,
    );
  }

  async evaluate(expression: string, wanted?: string) {
    const { session, page, tab, snapshot } = await this.#tab(wanted);
    if (await holdsSecret(page)) throw new OstrelError('forbidden', secretThere);
    const value = await answerWithin(longestRunMs, page.evaluate<unknown>(expression)).then(
      asText,
      (error: unknown) => `Error: ${firstChars(firstLine(errorText(error)), 300)}`,
    );
    // The script may have read what the person typed.
    await this.#browsers.refreshHidden(session, page);
    const view = session.viewOf(page);
    const text = view.text(value, [page.url()]);
    const cut = retold((whole) => firstChars(whole, longestValue), text);
    const truncated = text.length > longestValue;
    return { tab, url: toldAddress(page, view), title: told``, snapshot, text: cut, truncated };
  }

  async tabs(wish: Wish<'tabs'>) {
    const { downloads: saved, ...open } = await this.#browsers.tabs(this.#id, { ...wish, use: this.#use });
    const shown = open.tabs.map((one) => {
      const site = hostOfPage(one.url);
      return isSiteOpen(this.context, site) ? one : { ...one, url: site, title: '' };
    });
    const listed = { tabs: shown, downloads: saved };
    const tabs = listed.tabs.map(
      ({ tab, active, url, title }) => `- ${tab}${active ? ' (current)' : ''} · ${url} · "${title}"`,
    );
    const downloads = listed.downloads.map((path) => `- ${path}`);
    const lines = [
      ...(tabs.length > 0 ? tabs : ['No open tabs.']),
      ...(downloads.length > 0 ? ['Downloads (workspace):', ...downloads] : []),
    ];
    return { lines, structured: listed };
  }

  async wait(wish: Wish<'wait'>) {
    const { tab } = await enterOwnTab(this.context, wish.tab);
    const page = await this.#arrived(await waitForPage(this.#browsers, this.#id, { ...wish, tab, use: this.#use }));
    return { ...page, text: page.refused ?? page.changes.text };
  }

  async steps({ steps, yes, ...call }: StepsCall) {
    const context = { ...this.context, yes };
    const { services, signal } = context;
    const [first] = steps;
    // Words are looked for in whatever is there.
    const hasWords = first && targetOf({ ...first, ref: undefined }) !== undefined;
    if (!hasWords && call.tab === undefined) this.#browsers.checkTabInHand(this.#id, this.#use);
    const { tab } = await enterOwnTab(this.context, call.tab);
    const ran = await this.#browsers.batch(this.#id, {
      ...call,
      tab,
      steps: steps.map(toBrowserStep),
      pace: services.settings.get().pointer?.pace,
      signal,
      yes,
      use: this.#use,
      secret: async (id, host, formHosts) => {
        for (const one of [host, ...formHosts]) await approveReceiver(context, id, one);
        return services.secrets.use(id, yes, host);
      },
      careOf: (id) => careOf(services.secrets.find(id)?.row.kind),
      before: commitCheck(context, steps),
    });
    this.#announcePoints(steps, ran);
    const done = await this.#arrived(ran);
    return { ...done, text: done.refused ?? done.changes.text, full: done.changes.full };
  }

  checkHands(): void {
    this.#browsers.takeovers.guard(this.#id);
  }

  get #browsers() {
    return this.context.services.browsers;
  }

  get #use(): BrowserUse {
    return useOf(this.context);
  }

  async #tab(wanted?: string) {
    const found = await enterOwnTab(this.context, wanted);
    return { ...found, snapshot: found.session.texts.get(found.page) };
  }

  /** A sign-in leads back to the site where it began, which may have been open to an earlier turn alone. */
  async #arrived<Page extends PageState>(page: Page): Promise<Page & { refused?: ToldText }> {
    const site = hostOfPage(page.url);
    if (isSiteOpen(this.context, site)) return page;
    try {
      await passOwnPage(this.context, site);
      return page;
    } catch (error) {
      const refused = retold(() => errorText(error));
      return { ...page, url: retold(() => site), title: told``, snapshot: told``, refused };
    }
  }

  async #logsOf(wanted?: string) {
    const { session, page, tab, snapshot } = await this.#tab(wanted);
    await this.#browsers.refreshHidden(session, page);
    const view = session.viewOf(page);
    return { logs: session.logs.get(page), view, tab, url: toldAddress(page, view), title: told``, snapshot };
  }

  /** People who watch see where the agent went. */
  #announcePoints(steps: readonly ToolStep[], { points }: BatchResult): void {
    if (isApart(this.#id)) return;
    const { services, agent } = this.context;
    const { id, name } = agent;
    for (const { step, tab, x, y, path } of points) {
      const { action, ref } = steps[step] ?? {};
      services.pointers.point({
        surface: surfaceName('agent', id, tab),
        actor: { kind: 'agent', id, name },
        x,
        y,
        path,
        action: action === 'hover' ? 'move' : 'click',
        ...(ref && { target: { ref } }),
      });
    }
  }
}

function asText(value: unknown): string {
  return typeof value === 'string' ? value : (JSON.stringify(value) ?? String(value));
}

/** How many came before them, too. */
function newest(lines: readonly ToldText[], limit = 50): ToldText {
  const earlier = lines.length - limit;
  return toldLines([earlier > 0 && retold(() => `… ${earlier} earlier`), ...lines.slice(-limit)]);
}
