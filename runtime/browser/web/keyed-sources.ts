import { systemId } from '../../../common/ids.ts';
import { asObject, asObjects, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { SecretInfo } from '../../../common/records/secret.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { registrableDomain, siteSources } from '../../net/sites.ts';
import { rulesOfKind } from '../../security/secrets/kind-rules.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';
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

const providers = [
  {
    name: 'Brave Search',
    word: /\bbrave\b/i,
    domain: 'api.search.brave.com',
    address: 'braveSearchApi',
    request: ({ base, key, query, count }: Question): ApiRequest => ({
      url: `${base}/res/v1/web/search?${new URLSearchParams({ q: query, count: String(count) })}`,
      headers: { 'x-subscription-token': key },
    }),
  },
  {
    name: 'Tavily',
    word: /\btavily\b/i,
    domain: 'api.tavily.com',
    address: 'tavilyApi',
    request: ({ base, key, query, count }: Question): ApiRequest => ({
      url: `${base}/search`,
      headers: { authorization: `Bearer ${key}` },
      body: { query, max_results: count },
    }),
  },
  {
    name: 'Keenable',
    word: /\bkeenable\b/i,
    domain: 'api.keenable.ai',
    address: 'keenableApi',
    request: ({ base, key, query }: Question): ApiRequest => ({
      url: `${base}/v1/search`,
      headers: { 'x-api-key': key },
      body: { query, snippet_max_length: maxSnippetChars },
    }),
  },
] as const;

type Provider = (typeof providers)[number];

/** The search service that the vault holds a key or an address for. */
export function searchKeySource({ services: { secrets, outside }, yes }: ToolRun): SearchSource | undefined {
  const { secret, provider } = searchSecret(secrets) ?? {};
  if (!secret) return undefined;
  const search: SearchSource['search'] = async (query, count, signal) => {
    if (!provider) return ask(searxRequest(await secrets.use(secret.id, yes), query), signal);
    // The app chose the place, not the agent.
    const key = await secrets.use(secret.id, systemId, provider.domain);
    return ask(provider.request({ base: outside.addresses[provider.address], key, query, count }), signal);
  };
  return { name: provider?.name ?? 'SearXNG', keyed: true, search };
}

/** The stored key, or without a provider the address of a SearXNG. */
export function searchSecret(
  secrets: Pick<SecretVault, 'list'>,
): { secret: SecretInfo; provider?: Provider } | undefined {
  const alone = secrets.list().filter(({ group }) => !group);
  for (const provider of providers) {
    // A key of another site stays there, whatever its name says.
    const isFor = ({ label, source = '' }: SecretInfo) => {
      const site = siteSources(source).map(registrableDomain)[0];
      return site ? site === registrableDomain(provider.domain) : provider.word.test(label);
    };
    const secret = alone.find((one) => rulesOfKind(one.kind).isKey && isFor(one));
    if (secret) return { secret, provider };
  }
  const searx = alone.find(({ label, kind }) => /searx/i.test(label) && !['card', 'password', 'totp'].includes(kind));
  return searx && { secret: searx };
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
