import { systemId } from '../../../common/ids.ts';
import { asObject, asObjects, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { type SearchServiceName, searchSecret } from '../../security/secrets/search-secret.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { isWebUrl } from './fetch-rules.ts';
import { readBody } from './read-body.ts';
import {
  maxAnswerBytes,
  maxSnippetChars,
  type SearchHit,
  type SearchSource,
  SourceFailure,
  unreadable,
} from './search-source.ts';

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
export function searchKeySource({ services: { secrets, outside }, yes }: ToolRun): SearchSource | undefined {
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
