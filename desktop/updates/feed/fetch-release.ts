import { tryParseUrl } from '../../../common/web-hosts.ts';
import { UpdateError } from '../updater.ts';

const mostRedirects = 5;

/** Over https alone, wherever it is sent on to. A feed on this machine, for trying one out, may do without. */
export async function fetchRelease(address: string, signal?: AbortSignal): Promise<Response> {
  let url = tryParseUrl(address);
  const isLocal = url && isOnThisMachine(url);
  for (let hop = 0; hop <= mostRedirects; hop++) {
    if (!url || (url.protocol !== 'https:' && !(isLocal && isOnThisMachine(url)))) {
      throw new UpdateError('ERR_UPDATER_NOT_HTTPS', 'The update address is not https.');
    }
    const response = await fetch(url, { redirect: 'manual', signal });
    const next = response.headers.get('location');
    if (response.status < 300 || response.status > 399 || !next) return response;
    await response.body?.cancel();
    url = tryParseUrl(next, url.href);
  }
  throw new UpdateError('ERR_UPDATER_REDIRECTS', 'The update address leads nowhere.');
}

function isOnThisMachine({ protocol, hostname }: URL): boolean {
  return protocol === 'http:' && hostname === '127.0.0.1';
}
