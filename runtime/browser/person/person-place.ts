import { AgentView } from '../../../common/browser/agent-view.ts';
import { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import { maskedTexts } from '../../../common/browser/masked-texts.ts';
import { isOpenIn } from '../../../common/browser/open-web.ts';
import type { SideAnswer } from '../../../common/browser/side-answer.ts';
import { retold, type ToldText, told, toldLines } from '../../../common/browser/told-text.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asText, tryParseJson } from '../../../common/json.ts';
import { cleanAddress } from '../../../common/redaction/clean-address.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { maskText } from '../../tools/pipeline/masking.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { BrowserPlace, LogWish, PageText, StepsCall, Where, Wish } from '../places/browser-place.ts';
import { WindowLine, type WindowRequest } from './ask-window.ts';
import { checkTabRights, spaceFor } from './check-tab-rights.ts';
import { openSites } from './open-sites.ts';
import type { PersonBrowser } from './person-browser.ts';
import { PersonSteps } from './run-person-steps.ts';

const longestScriptText = 24_000;

/** The websites in the app's window, for one call of an agent's tool: its chat's area, or the person's own pane. */
export class PersonPlace implements BrowserPlace {
  readonly longestWaitMs = 30_000;
  readonly #line: WindowLine;
  readonly #space: string;

  constructor(
    private readonly context: ToolContext,
    private readonly where: Exclude<Where, 'own'>,
    private readonly memory: PersonBrowser,
  ) {
    this.#space = spaceFor(context, where);
    this.#line = new WindowLine(context);
  }

  /** Unless the agent names a tab, it gets one of its own: another page may be all that the person has written. */
  async open({ url, newTab, tab }: Wish<'open'>) {
    const inTab = tab !== undefined ? { newTab: false } : newTab && { newTab };
    return this.#whole({ ...this.#in(tab), action: 'open', url, ...inTab });
  }

  snapshot(tab?: string) {
    return this.#whole({ ...this.#in(tab), action: 'snapshot', full: true });
  }

  async screenshot({ tab }: Wish<'screenshot'>) {
    // The window doesn't know what the vault holds.
    const { text = '' } = await this.#line.ask({ ...this.#in(tab), action: 'texts' });
    const texts = tryParseJson(text);
    if (!Array.isArray(texts)) throw new OstrelError('unavailable', "The person's browser sent no picture.");
    const masked = maskedTexts(texts, (shown) => maskText(this.context.services, shown));
    const answer = await this.#line.ask({ ...this.#in(tab), action: 'screenshot', masked });
    if (!answer.image) throw new OstrelError('unavailable', "The person's browser sent no picture.");
    const { mime, data } = answer.image;
    return { ...this.#facts(answer), mime, dataBase64: data, ...(answer.text && { note: answer.text }) };
  }

  extract({ tab }: Wish<'extract'>) {
    return this.#part({ ...this.#in(tab), action: 'text' });
  }

  async field({ tab, ref, allowed }: Wish<'field'>) {
    const answer = await this.#line.ask({ ...this.#in(tab), action: 'field', ref, ...given({ allowed }) });
    return { ...this.#facts(answer), text: answer.text ?? told``, closedField: answer.closedField };
  }

  find(query: string, tab?: string) {
    return this.#part({ ...this.#in(tab), action: 'find', query });
  }

  console({ pattern, errorsOnly, limit = 50 }: LogWish, tab?: string) {
    return this.#part({ ...this.#in(tab), action: 'console', ...given({ pattern, errorsOnly }), limit });
  }

  network({ pattern, errorsOnly, limit = 50, requestId }: Wish<'network'>, tab?: string) {
    const wish = given({ pattern: pattern && firstChars(pattern, 200), errorsOnly, requestId });
    return this.#part({ ...this.#in(tab), action: 'network', ...wish, limit });
  }

  async evaluate(expression: string, tab?: string) {
    const page = await this.#part({ ...this.#in(tab), action: 'eval', expression });
    return { ...page, text: retold((text) => firstChars(text, longestScriptText), page.text) };
  }

  async tabs({ close, activate }: Wish<'tabs'>) {
    if (activate !== undefined) throwBadRequest('Pass tab to work in another of these tabs.');
    const asked = close === undefined ? { space: this.#space } : this.#in(close);
    const { tabs = [] } = await this.#line.ask({ ...asked, action: close === undefined ? 'tabs' : 'close' });
    const lines = tabs.map(({ id, url, title, active, by }) => {
      const looks = active ? ' (the person looks at it)' : '';
      return `- ${id}${looks} · ${url} · "${title}"${by ? ` · opened by ${by}` : ''}`;
    });
    const elsewhere = close === undefined ? otherPcTabLines(this.context, this.#space) : [];
    return { lines: [...(lines.length > 0 ? lines : ['No open tabs.']), ...elsewhere], structured: { tabs } };
  }

  async wait({ condition, timeoutMs, tab, signal }: Wish<'wait'>) {
    const at = this.#in(tab);
    const cancel = () => void this.#line.ask({ ...at, action: 'wait', wait: { cancel: true } }, 'wait').catch(() => {});
    signal.addEventListener('abort', cancel, { once: true });
    const wait = { ...given(condition), timeoutMs: Math.round(timeoutMs) };
    const answer = await this.#line
      .ask({ ...at, action: 'wait', wait }, 'wait')
      .finally(() => signal.removeEventListener('abort', cancel));
    signal.throwIfAborted();
    const facts = this.#facts(answer);
    // What the agent waited for stands in what has changed.
    const seen = await this.#line
      .ask({ ...this.#in(facts.tab), action: 'snapshot' })
      .catch((): SideAnswer => ({ ok: false }));
    return { ...facts, text: this.#news(seen), met: answer.ok, error: answer.error };
  }

  async steps({ steps, tab, yes, motion = 'human' }: StepsCall) {
    const { pointer } = this.context.services.settings.get();
    const options = { motion, ...(pointer?.pace !== undefined && { pace: pointer.pace }) };
    const answer = await new PersonSteps({ ...this.context, yes }, this.#line, this.#in(tab), options, steps).run();
    const { done, error, timeUp, mayHaveRun } = answer;
    return {
      ...this.#facts(answer),
      text: this.#news(answer),
      done,
      total: steps.length,
      timeUp,
      mayHaveRun,
      ...(!answer.ok && !timeUp && { failure: error || 'unknown' }),
    };
  }

  /** The person's own hand is known to the window, which lets no agent act beside it. */
  checkHands(): void {}

  #in(tab?: string): Pick<WindowRequest, 'tab' | 'space'> {
    if (tab !== undefined) checkTabRights(this.context, tab, this.#space);
    return { space: this.#space, ...(tab !== undefined && { tab }) };
  }

  async #whole(request: WindowRequest): Promise<PageText> {
    const answer = await this.#line.ask(request);
    const page = this.#facts(answer);
    const text = answer.text ?? told``;
    this.memory.noteSeen(this.context, page, text);
    return { ...page, text };
  }

  async #part(request: WindowRequest): Promise<PageText> {
    const answer = await this.#line.ask(request);
    const page = this.#facts(answer);
    return {
      ...page,
      text: answer.text ?? told``,
      snapshot: this.memory.lastSeen(this.context, { tab: page.tab })?.snapshot,
    };
  }

  /** What the agent reads of it: the changes, or all of the page where that says more. */
  #news(answer: SideAnswer): ToldText {
    const { changes, text } = answer;
    if (answer.tab && (text || changes)) {
      this.memory.noteSeen(this.context, this.#facts(answer), text ?? changes ?? told``, text === undefined);
    }
    return toldLines([changes, text]);
  }

  #facts({ tab = 'side', url = told``, title = told`` }: SideAnswer) {
    return { tab, url, title, where: this.where };
  }
}

function given<Wish extends object>(wish: Wish): Partial<Wish> {
  return Object.fromEntries(
    Object.entries(wish).filter(([, value]) => value !== undefined && value !== ''),
  ) as Partial<Wish>;
}

/** What people have open in the same space on their other PCs. */
function otherPcTabLines(context: ToolContext, space: string): string[] {
  const { sideTabs, pcs } = context.services;
  const { tabs = [] } = sideTabs.layout()?.[space] ?? {};
  const web = openSites(context);
  const view = new AgentView(new HiddenBySite(), web && ((site) => isOpenIn(web, site)));
  const lines = tabs.flatMap(({ panel, device, url, title }) => {
    if (panel !== 'remote' || typeof device !== 'string' || typeof url !== 'string') return [];
    const pc = pcs.nameOf(device) ?? 'another PC';
    const address = view.isOpen([url]) ? cleanAddress(url) : view.address([url]);
    const name = view.text(asText(title), [url]);
    return `- on ${pc} · ${address ?? '(an address I do not show)'}${name && ` · "${name}"`}`;
  });
  if (lines.length === 0) return [];
  return ["Open on the person's other PCs (they run there; I see them, I work in the tabs above):", ...lines];
}
