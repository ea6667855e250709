import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import { normalizeHost, tryParseUrl } from '../../../common/web-hosts.ts';
import { isInnerHost, publicFetchOnce } from '../../net/outgoing/public-fetch.ts';
import { isRedirect } from '../../net/outgoing/redirects.ts';
import { blockedLead } from '../../security/gate/gate-texts.ts';
import { cameByMail } from '../../security/gate/known-links.ts';
import { verdictFor } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { isWebUrl } from './fetch-rules.ts';
import { browserHeaders } from './read-body.ts';

const maxRedirects = 10;

interface PageRequest {
  url: URL;
  headers: Record<string, string>;
  carriesSecrets: boolean;
  signal: AbortSignal;
}

/** Every redirect is judged before it is followed. The agent's own headers go to the first origin only. */
export async function followRedirects(
  request: PageRequest,
  context: ToolContext,
): Promise<{ response: Response; url: URL }> {
  let { url } = request;
  const isForColleagues = colleagueView(context.services, context.runId) !== undefined;
  for (let redirects = 0; redirects <= maxRedirects; redirects++) {
    const headers = new Headers({ ...browserHeaders, accept: 'text/html,application/json;q=0.9,*/*;q=0.8' });
    if (url.origin === request.url.origin)
      for (const [name, value] of Object.entries(request.headers)) headers.set(name, value);
    // The owner was asked about a host inside their network, but not about a name that only leads there.
    const reads = isForColleagues && !isInnerHost(normalizeHost(url.hostname)) ? publicFetchOnce : fetch;
    const init = { headers: Object.fromEntries(headers), redirect: 'manual', signal: request.signal } as const;
    const response = await reads(url.href, init);
    const location = isRedirect(response.status) && response.headers.get('location');
    if (!location) return { response, url };
    await response.body?.cancel();
    const next = tryParseUrl(location, url.href);
    if (!next || !isWebUrl(next)) throw notFollowed('The page redirects to something that is no web address');
    redirectGuard(request, next, context);
    url = next;
  }
  throw notFollowed(`The page redirects more than ${maxRedirects} times`);
}

function redirectGuard({ url: first, carriesSecrets }: PageRequest, next: URL, context: ToolContext): void {
  if (carriesSecrets && next.origin !== first.origin) {
    throw notFollowed(`The page redirects to ${next.href}, and a stored secret goes only to the address I name`);
  }
  const site = normalizeHost(next.hostname);
  // Whoever named the first address was asked about that one.
  if (site !== normalizeHost(first.hostname) && cameByMail(context.services, next))
    throw notFollowed(`The page redirects to ${next.href}, a link that came by mail`);
  const letThrough = [normalizeHost(first.hostname), ...context.services.security.sitesOfTurn(context.runId)];
  if (letThrough.includes(site)) return;
  if (attempt(() => verdictFor(context, { capability: 'web', site })) === 'open') return;
  const text = `${blockedLead} Secure mode held back the redirect to ${next.href}: ${site} is not open to me yet. I fetch that address itself, and the app asks the person first.`;
  throw new OstrelError('forbidden', text);
}

function notFollowed(why: string): OstrelError {
  return new OstrelError('forbidden', `${why}; it was not followed.`);
}
