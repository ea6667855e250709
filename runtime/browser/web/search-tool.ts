import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { systemId } from '../../../common/ids.ts';
import { asObject, asObjects, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { brief, cutText } from '../../../common/text/cut-text.ts';
import { decodeEntities } from '../../../common/text/html-entities.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import type { Addresses } from '../../outside/addresses.ts';
import { type SearchServiceName, searchSecret } from '../../security/secrets/search-secret.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { errorResult } from '../../tools/tool-result.ts';
import { isWebUrl } from './fetch-rules.ts';
import { attrValue, htmlText } from './html-text.ts';
import { browserHeaders, readBody } from './read-body.ts';
import {
  maxAnswerBytes,
  maxSnippetChars,
  type SearchHit,
  type SearchSource,
  SourceFailure,
  sourceError,
  unreadable,
} from './search-source.ts';

const botCheckWords = /anomaly-modal|bots use duckduckgo|captcha|challenge-form/i;
/** One result is read no further, so that a strange page cannot make the patterns slow. */
const maxResultChars = 8000;

const totalMs = 15 * secondMs;
const defaultCount = 6;

export const searchTool = defineTool({
  name: 'web.search',
  description: 'Searches the web and gives pages with title, link and snippet. web.fetch reads one.',
  direct: ['without-own-tools'],
  fields: { query: is.text(400), count: is.integer(1, 10).maybe().about(`Default ${defaultCount}.`) },
  category: 'read',
  does: 'reads',
  shows: 'outside',
  needs: { gate: 'web', web: 'search', byOt: [] },
  describe({ query }) {
    if (!query.trim()) throwBadRequest('query is empty.');
    return reversibleEffect(`Search the web for "${brief(query, 200)}"`);
  },
  async run({ query, count = defaultCount }, context) {
    const signal = AbortSignal.any([context.signal, AbortSignal.timeout(totalMs)]);
    const keyed = searchKeySource(context);
    const problems: string[] = [];
    let answeredEmpty: SearchSource | undefined;
    for (const source of [...(keyed ? [keyed] : []), ...resultPageSources(context.services.outside.addresses)]) {
      try {
        const hits = (await source.search(query, count, signal)).filter(({ url }) => /^https?:\/\/\S+$/i.test(url));
        if (hits.length > 0 || source.keyed) return searchResultText(query, source, hits.slice(0, count), problems);
        answeredEmpty = source;
      } catch (error) {
        context.signal.throwIfAborted();
        problems.push(`${source.name}: ${sourceError(error, signal)}`);
      }
    }
    if (answeredEmpty) return searchResultText(query, answeredEmpty, [], problems);
    const next = 'I open a search engine with browser.open, or read a page whose address I know with web.fetch.';
    return errorResult(`The web search failed (${problems.join('; ')}), so there may be results. ${next}`);
  },
});

function searchResultText(query: string, { name }: SearchSource, hits: SearchHit[], problems: string[]): string {
  const head = `[${[`untrusted web search results for "${brief(query, 200)}" via ${name}`, ...problems].join('; ')}]`;
  if (hits.length === 0)
    return `${head}\nNo results. Try other words, another language, or a narrower or broader query.`;
  const entries = hits.map(({ title, url, snippet }, index) =>
    [`${index + 1}. ${cutText(htmlText(title), 200)}`, url, cutText(htmlText(snippet), maxSnippetChars)]
      .filter(Boolean)
      .join('\n   '),
  );
  return [head, ...entries].join('\n');
}

// The public result pages, for a company without a search key.

function resultPageSources({ duckDuckGo, bing }: Addresses): SearchSource[] {
  return [
    pageSource('DuckDuckGo', `${duckDuckGo}/html/`, duckDuckGoHits, /\bno-results?\b/),
    pageSource('Bing', `${bing}/search`, bingHits, /\bb_no\b/),
  ];
}

/** `nothing`: the class of the engine's own words that it has found nothing. */
function pageSource(
  name: string,
  address: string,
  hitsOf: (html: string) => SearchHit[],
  nothing: RegExp,
): SearchSource {
  return {
    name,
    async search(query, _count, signal) {
      const response = await fetch(`${address}?${new URLSearchParams({ q: query })}`, {
        headers: browserHeaders,
        signal,
      });
      const { text } = await readBody(response, maxAnswerBytes);
      const hits = hitsOf(text);
      if (hits.length > 0) return hits;
      if (botCheckWords.test(text) || [202, 403, 429].includes(response.status)) {
        throw new SourceFailure('a bot check (this search cannot pass one)');
      }
      if (!response.ok) throw new SourceFailure(`HTTP ${response.status}`);
      if (classesOf(text).some((classes) => nothing.test(classes))) return [];
      throw new SourceFailure(unreadable);
    },
  };
}

function classesOf(html: string): string[] {
  return [...html.matchAll(/<[a-z]+\s[^<>]*?\bclass=["']?([^"'<>]*)/gi)].map(([, classes = '']) => classes);
}

function duckDuckGoHits(html: string): SearchHit[] {
  return resultsOf(html, /(?=<a\s[^<>]*\bresult__a\b)/).flatMap((result) => {
    const { link, title } = firstLink(result);
    const isAdvert = link?.pathname === '/y.js';
    const url = link?.searchParams.get('uddg') ?? link?.href;
    const snippet = /\bresult__snippet\b[^<>]*>(.*?)<\/(?:a|div|td)>/s.exec(result)?.[1] ?? '';
    return url && !isAdvert && !url.includes('duckduckgo.com/y.js') ? { title, url, snippet } : [];
  });
}

function bingHits(html: string): SearchHit[] {
  return resultsOf(html, /<li\s[^<>]*\bb_algo\b/).flatMap((result) => {
    const afterHeading = result.slice(Math.max(0, result.indexOf('<h2')));
    const { link, title } = firstLink(afterHeading);
    // The click counter carries the real address as "a1" and its base64url.
    const wrapped = link?.pathname === '/ck/a' && link.searchParams.get('u');
    const url = wrapped ? Buffer.from(wrapped.slice(2), 'base64url').toString() : link?.href;
    return url ? { title, url, snippet: /<p(?:\s[^<>]*)?>(.*?)<\/p>/s.exec(afterHeading)?.[1] ?? '' } : [];
  });
}

function resultsOf(html: string, start: RegExp): string[] {
  return ` ${html}`
    .split(start, 41)
    .slice(1)
    .map((result) => result.slice(0, maxResultChars));
}

function firstLink(html: string): { link?: URL; title: string } {
  const [, attributes = '', title = ''] = /<a(\s[^<>]*)>(.*?)<\/a>/s.exec(html) ?? [];
  return { link: tryParseUrl(decodeEntities(attrValue(attributes, 'href') ?? '').replace(/^\/\//, 'https://')), title };
}

interface Question {
  base: string;
  key: string;
  query: string;
  count: number;
}

interface ApiRequest {
  url: string;
  headers?: Record<string, string>;
  body?: JsonObject;
}

const requests = {
  'Brave Search': {
    address: 'braveSearchApi',
    request: ({ base, key, query, count }: Question): ApiRequest => ({
      url: `${base}/res/v1/web/search?${new URLSearchParams({ q: query, count: String(count) })}`,
      headers: { 'x-subscription-token': key },
    }),
  },
  Tavily: {
    address: 'tavilyApi',
    request: ({ base, key, query, count }: Question): ApiRequest => ({
      url: `${base}/search`,
      headers: { authorization: `Bearer ${key}` },
      body: { query, max_results: count },
    }),
  },
  Keenable: {
    address: 'keenableApi',
    request: ({ base, key, query }: Question): ApiRequest => ({
      url: `${base}/v1/search`,
      headers: { 'x-api-key': key },
      body: { query, snippet_max_length: maxSnippetChars },
    }),
  },
} as const satisfies Record<SearchServiceName, object>;

/** The search service that the vault holds a key or an address for. */
function searchKeySource({ services: { secrets, outside }, yes }: ToolRun): SearchSource | undefined {
  const { secret, service } = searchSecret(secrets) ?? {};
  if (!secret) return undefined;
  const search: SearchSource['search'] = async (query, count, signal) => {
    if (!service) return ask(searxRequest(await secrets.use(secret.id, yes), query), signal);
    // The app chose the place, not the agent.
    const key = await secrets.use(secret.id, systemId, service.domain);
    const { address, request } = requests[service.name];
    return ask(request({ base: outside.addresses[address], key, query, count }), signal);
  };
  return { name: service?.name ?? 'SearXNG', keyed: true, search };
}

function searxRequest(address: string, query: string): ApiRequest {
  const url = tryParseUrl(address.trim());
  if (!url) throw new SourceFailure('the stored SearXNG address is not a URL');
  if (!isWebUrl(url)) throw new SourceFailure('the stored SearXNG address is not http(s)');
  url.pathname = url.pathname.replace(/(\/search)?\/?$/, '/search');
  url.searchParams.set('q', query);
  url.searchParams.set('format', 'json');
  return { url: url.href };
}

/** No redirect is followed: it would take the key along. */
async function ask({ url, headers, body }: ApiRequest, signal: AbortSignal): Promise<SearchHit[]> {
  const response = await fetch(url, {
    method: body ? 'POST' : 'GET',
    headers: { accept: 'application/json', ...(body && { 'content-type': 'application/json' }), ...headers },
    body: body && JSON.stringify(body),
    redirect: 'manual',
    signal,
  });
  const answer = tryParseJson((await readBody(response, maxAnswerBytes)).text);
  if (!response.ok) throw new SourceFailure(`HTTP ${response.status}`);
  if (!isPlainObject(answer)) throw new SourceFailure('no JSON answer');
  const found = answer.results ?? asObject(answer.web).results;
  // Brave leaves out what it has nothing for.
  if (!Array.isArray(found) && answer.type !== 'search') throw new SourceFailure(unreadable);
  return asObjects(found).map((hit) => ({
    title: asText(hit.title) ?? '',
    url: asText(hit.url) ?? '',
    snippet: asText(hit.snippet) || asText(hit.content) || asText(hit.description) || '',
  }));
}
