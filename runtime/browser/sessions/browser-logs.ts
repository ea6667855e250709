import type { Page, Request, Response } from 'playwright-core';
import { attempt } from '../../../common/attempt.ts';
import type { AgentView, PagePath } from '../../../common/browser/agent-view.ts';
import { retold, type ToldText, told } from '../../../common/browser/told-text.ts';
import { redactUrl } from '../../../common/redaction/redact-urls.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { pathOfRequest, pathOfScript } from '../reading/frame-path.ts';

interface ConsoleEntry {
  /** The page that wrote it. */
  page: PagePath;
  type: string;
  text: string;
  /** Address and line. */
  source?: string;
  at: number;
}

interface NetworkEntry {
  /** "r1", "r2", … */
  id: string;
  /** It is this page, or one that asked for it. */
  page: PagePath;
  method: string;
  url: string;
  type: string;
  at: number;
  status?: number;
  ms?: number;
  failure?: string;
  /** When all of the answer was there, or none would come. */
  endedAt?: number;
}

const mostMessages = 200;
const mostRequests = 300;
const longestText = 16_384;
const recentMs = 3000;
/** What goes on for longer is a live feed. */
const longestAnswerMs = 10_000;
/** What a page shows to its reader once it is there. */
const answers = ['document', 'xhr', 'fetch'];
const longestBody = 8000;
const shownHeaders = [
  'content-type',
  'content-length',
  'content-encoding',
  'cache-control',
  'etag',
  'last-modified',
  'location',
  'access-control-allow-origin',
  'retry-after',
];
const textTypes = /json|text|xml|javascript|html|csv|graphql|x-www-form-urlencoded/i;

/** What a page wrote to its console and asked of the network, newest last. */
export class BrowserLogs {
  readonly #console: ConsoleEntry[] = [];
  readonly #network: NetworkEntry[] = [];
  readonly #entries = new WeakMap<Request, NetworkEntry>();
  readonly #responses = new Map<string, Response>();
  #requests = 0;

  constructor(
    page: Page,
    private readonly now: () => number,
    /** A person uses the page, and what it logs meanwhile is theirs. */
    private readonly personHas: () => boolean,
  ) {
    page.on('console', (message) => {
      const { url, lineNumber } = message.location();
      const source = url && capped(logAddress(url)) + (lineNumber ? `:${lineNumber}` : '');
      const from = { page: pathOfScript(page, url), at: this.now(), ...(source && { source }) };
      this.#write({ type: message.type(), text: capped(message.text()), ...from });
    });
    page.on('pageerror', ({ name, message, stack = '' }) => {
      const from = { page: pathOfScript(page, /https?:[^\s)]+/.exec(stack)?.[0]), at: this.now() };
      this.#write({ type: 'error', text: capped(`Uncaught ${name || 'Error'}: ${message}`), ...from });
    });
    page.on('request', (request) => this.#add(request, page));
    page.on('response', (response) => {
      const entry = this.#entries.get(response.request());
      if (!entry) return;
      Object.assign(entry, { status: response.status(), ms: this.now() - entry.at });
      if (this.#network.includes(entry)) this.#responses.set(entry.id, response);
    });
    page.on('requestfinished', (request) => {
      const entry = this.#entries.get(request);
      if (entry) entry.endedAt = this.now();
    });
    page.on('requestfailed', (request) => {
      const entry = this.#entries.get(request);
      const endedAt = this.now();
      const failure = capped(request.failure()?.errorText || 'failed');
      if (entry) Object.assign(entry, { failure, endedAt, ms: endedAt - entry.at });
    });
  }

  /** The page asked for something a moment ago and has no answer yet. */
  get isWaiting(): boolean {
    const recently = this.now() - recentMs;
    return this.#network.some(({ type, at, ms }) => ms === undefined && at >= recently && answers.includes(type));
  }

  /** For how long the page has neither asked for anything nor waited for an answer. */
  get quietMs(): number {
    const now = this.now();
    const isOpen = ({ type, at, endedAt }: NetworkEntry) =>
      endedAt === undefined && type !== 'eventsource' && at >= now - longestAnswerMs;
    if (this.#network.some(isOpen)) return 0;
    return now - Math.max(0, ...this.#network.map(({ at, endedAt = at }) => endedAt));
  }

  consoleLines(
    view: AgentView,
    { pattern = '', errorsOnly = false }: { pattern?: string; errorsOnly?: boolean } = {},
  ): ToldText[] {
    const wanted = pattern.trim().toLowerCase();
    return this.#console
      .filter(({ type, page }) => view.isOpen(page) && (!errorsOnly || type === 'error' || type === 'assert'))
      .map(({ type, text, source = '', page }) => {
        const tell = tellFrom(view, page);
        return { type, text: tell(text, 500), source: tell(source, 300) };
      })
      .filter(({ text, source }) => `${text}\n${source}`.toLowerCase().includes(wanted))
      .map(({ type, text, source }) =>
        retold((said, from) => `[${type}] ${said}${from && ` (${from})`}`, text, source),
      );
  }

  networkLines(
    view: AgentView,
    { urlPattern = '', failedOnly = false }: { urlPattern?: string; failedOnly?: boolean } = {},
  ): ToldText[] {
    const wanted = urlPattern.trim().toLowerCase();
    return this.#network
      .filter(({ page }) => view.isOpen(page))
      .filter(({ failure, status = 0 }) => !failedOnly || failure !== undefined || status >= 400)
      .map((entry) => toldEntry(entry, view))
      .filter(({ url }) => url.toLowerCase().includes(wanted))
      .map(networkLine);
  }

  /** A request with its shown headers and its text; nothing for one that is no longer listed. */
  async requestLines(id: string, view: AgentView): Promise<ToldText[] | undefined> {
    const entry = this.#network.find((listed) => listed.id === id);
    if (!entry || !view.isOpen(entry.page)) return undefined;
    const tell = tellFrom(view, entry.page);
    const response = this.#responses.get(id);
    const headers = response ? toldHeaders(response, tell) : {};
    const body = response && textTypes.test(headers['content-type'] ?? '') ? await bodyOf(response) : '';
    const cut = (text: string) =>
      ['---', firstChars(text, longestBody), ...(text.length > longestBody ? ['… (body cut)'] : [])].join('\n');
    return [
      networkLine({ ...toldEntry(entry, view), ms: undefined }),
      ...Object.entries(headers).map(([name, value]) => retold((said) => `${name}: ${said}`, value)),
      told`(other headers are not shown)`,
      ...(body ? [retold(cut, tell(body))] : []),
    ];
  }

  #write(entry: ConsoleEntry): void {
    if (this.personHas()) return;
    this.#console.push(entry);
    if (this.#console.length > mostMessages) this.#console.shift();
  }

  #add(request: Request, page: Page): void {
    if (this.personHas()) return;
    const entry = {
      id: `r${++this.#requests}`,
      page: pathOfRequest(request, page),
      method: request.method(),
      url: capped(logAddress(request.url())),
      type: request.resourceType() || 'other',
      at: this.now(),
    };
    this.#entries.set(request, entry);
    this.#network.push(entry);
    if (this.#network.length > mostRequests) this.#responses.delete(this.#network.shift()?.id ?? '');
  }
}

function capped(text: string): string {
  return text.length > longestText ? '(oversized browser log entry omitted)' : text;
}

function logAddress(url: string): string {
  return redactUrl(url).replace(/#.*/s, '');
}

type ToldEntry = Omit<NetworkEntry, 'url' | 'failure'> & { url: ToldText; failure?: ToldText };
type Tell = (text: string, longest?: number) => ToldText;

function tellFrom(view: AgentView, page: PagePath): Tell {
  return (text, longest = Infinity) =>
    retold((shown) => firstChars(shown, longest), view.text(text, page, 'redactLog'));
}

function networkLine({ id, method, url, type, status, ms, failure }: ToldEntry): ToldText {
  const state = failure === undefined ? (status ?? 'pending') : `failed: ${failure}`;
  return retold(
    (address) => `${id} ${method} ${state} ${address} (${type}${ms === undefined ? '' : `, ${ms} ms`})`,
    url,
  );
}

function toldEntry(entry: NetworkEntry, view: AgentView): ToldEntry {
  const { url, failure, page, ...plain } = entry;
  const tell = tellFrom(view, page);
  return { ...plain, page, url: tell(url, 300), ...(failure !== undefined && { failure: tell(failure, 200) }) };
}

function toldHeaders(response: Response, tell: Tell): Record<string, ToldText> {
  const all = attempt(() => response.headers()) ?? {};
  const shown = shownHeaders.filter((name) => all[name]);
  return Object.fromEntries(
    shown.map((name) => {
      const value = all[name] ?? '';
      return [name, name === 'location' ? tell(logAddress(value), 300) : tell(value, 200)];
    }),
  );
}

async function bodyOf(response: Response): Promise<string> {
  return response.text().catch(() => '(the body is no longer available)');
}
