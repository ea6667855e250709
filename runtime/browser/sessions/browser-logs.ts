import type { Page, Request, Response } from 'playwright-core';
import { attempt } from '../../../common/attempt.ts';
import { redactUrl } from '../../../common/redaction/redact-urls.ts';
import { firstChars } from '../../../common/text/cut-text.ts';

interface ConsoleEntry {
  type: string;
  text: string;
  /** Address and line. */
  source?: string;
  at: number;
}

interface NetworkEntry {
  /** "r1", "r2", … */
  id: string;
  method: string;
  url: string;
  type: string;
  at: number;
  status?: number;
  ms?: number;
  failure?: string;
}

type Redact = (text: string) => string;

const mostMessages = 200;
const mostRequests = 300;
const longestText = 16_384;
const recentMs = 3000;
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
      this.#write({ type: message.type(), text: capped(message.text()), ...(source && { source }), at: this.now() });
    });
    page.on('pageerror', ({ name, message }) =>
      this.#write({ type: 'error', text: capped(`Uncaught ${name || 'Error'}: ${message}`), at: this.now() }),
    );
    page.on('request', (request) => this.#add(request));
    page.on('response', (response) => {
      const entry = this.#entries.get(response.request());
      if (!entry) return;
      Object.assign(entry, { status: response.status(), ms: this.now() - entry.at });
      if (this.#network.includes(entry)) this.#responses.set(entry.id, response);
    });
    page.on('requestfailed', (request) => {
      const entry = this.#entries.get(request);
      if (entry)
        Object.assign(entry, { failure: capped(request.failure()?.errorText || 'failed'), ms: this.now() - entry.at });
    });
  }

  /** The page asked for something a moment ago and has no answer yet. */
  get isWaiting(): boolean {
    const recently = this.now() - recentMs;
    return this.#network.some(({ type, at, ms }) => ms === undefined && at >= recently && answers.includes(type));
  }

  consoleLines(
    redact: Redact,
    { pattern = '', errorsOnly = false, limit = 50 }: { pattern?: string; errorsOnly?: boolean; limit?: number } = {},
  ): string[] {
    const wanted = pattern.trim().toLowerCase();
    return this.#console
      .filter(({ type }) => !errorsOnly || type === 'error' || type === 'assert')
      .map(({ type, text, source = '' }) => ({
        type,
        text: firstChars(redact(text), 500),
        source: firstChars(redact(source), 300),
      }))
      .filter(({ text, source }) => `${text}\n${source}`.toLowerCase().includes(wanted))
      .slice(-limit)
      .map(({ type, text, source }) => `[${type}] ${text}${source && ` (${source})`}`);
  }

  networkLines(
    redact: Redact,
    {
      urlPattern = '',
      failedOnly = false,
      limit = 50,
    }: { urlPattern?: string; failedOnly?: boolean; limit?: number } = {},
  ): string[] {
    const wanted = urlPattern.trim().toLowerCase();
    return this.#network
      .filter(({ failure, status = 0 }) => !failedOnly || failure !== undefined || status >= 400)
      .map((entry) => shownEntry(entry, redact))
      .filter(({ url }) => url.toLowerCase().includes(wanted))
      .slice(-limit)
      .map(networkLine);
  }

  /** A request with its shown headers and its text; nothing for one that is no longer listed. */
  async requestLines(id: string, redact: Redact): Promise<string[] | undefined> {
    const entry = this.#network.find((listed) => listed.id === id);
    if (!entry) return undefined;
    const response = this.#responses.get(id);
    const headers = response ? shownHeadersOf(response, redact) : {};
    const body = response && textTypes.test(headers['content-type'] ?? '') ? await bodyOf(response, redact) : '';
    return [
      networkLine({ ...shownEntry(entry, redact), ms: undefined }),
      ...Object.entries(headers).map(([name, value]) => `${name}: ${value}`),
      '(other headers are not shown)',
      ...(body ? ['---', firstChars(body, longestBody), ...(body.length > longestBody ? ['… (body cut)'] : [])] : []),
    ];
  }

  #write(entry: ConsoleEntry): void {
    if (this.personHas()) return;
    this.#console.push(entry);
    if (this.#console.length > mostMessages) this.#console.shift();
  }

  #add(request: Request): void {
    if (this.personHas()) return;
    const entry = {
      id: `r${++this.#requests}`,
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

function networkLine({ id, method, url, type, status, ms, failure }: NetworkEntry): string {
  const state = failure === undefined ? (status ?? 'pending') : `failed: ${failure}`;
  return `${id} ${method} ${state} ${url} (${type}${ms === undefined ? '' : `, ${ms} ms`})`;
}

function shownEntry(entry: NetworkEntry, redact: Redact): NetworkEntry {
  const { url, failure } = entry;
  return {
    ...entry,
    url: firstChars(redact(url), 300),
    ...(failure !== undefined && { failure: firstChars(redact(failure), 200) }),
  };
}

function shownHeadersOf(response: Response, redact: Redact): Record<string, string> {
  const all = attempt(() => response.headers()) ?? {};
  const shown = shownHeaders.filter((name) => all[name]);
  return Object.fromEntries(
    shown.map((name) => {
      const value = all[name] ?? '';
      return [name, name === 'location' ? firstChars(redact(logAddress(value)), 300) : firstChars(redact(value), 200)];
    }),
  );
}

async function bodyOf(response: Response, redact: Redact): Promise<string> {
  const text = await response.text().catch(() => undefined);
  return text === undefined ? '(the body is no longer available)' : redact(text);
}
