import { errorText } from '../../../../common/errors.ts';
import { nowhere } from '../../../outside/addresses.ts';
import type { Outside } from '../../../outside/outside.ts';
import type { DownloadOptions } from './public-request.ts';
import { publicRequest } from './public-request.ts';
import { checkPublicUrl, gitHubHosts } from './public-url.ts';

export type Downloader = (url: URL, options: DownloadOptions) => Promise<Buffer>;

const maxRequests = 4;

/** Reaches public HTTPS addresses only, and follows a redirect only within its site. */
async function publicDownload(first: URL, options: DownloadOptions, standIn?: string): Promise<Buffer> {
  let url = checkPublicUrl(first.href, true);
  for (let made = 0; made < maxRequests; made++) {
    const authorization = url.origin === first.origin ? options.authorization : undefined;
    const hop = await publicRequest(url, { ...options, authorization }, standIn);
    if ('body' in hop) return hop.body;
    url = redirectTarget(url, hop.location);
  }
  throw new Error('Too many download redirects.');
}

/** A test reaches its stand-in for the web, or nothing. */
export function publicDownloader({ env, addresses }: Outside): Downloader {
  const standIn = env.OSTREL_TEST_DATA ? (addresses.skillSites ?? nowhere) : undefined;
  return (url, options) => publicDownload(url, options, standIn);
}

function redirectTarget(from: URL, location: string): URL {
  const { web, api, archive } = gitHubHosts;
  const to = new URL(location, from);
  checkPublicUrl(to.href, from.host === api && to.host === api);
  if (to.origin === from.origin || (from.host === web && to.host === archive)) return to;
  throw new Error('The download redirects to another site. Use the final URL directly.');
}

/** GitHub allows more requests to who is signed in. No other host sees the token. */
export function withGitHubToken(download: Downloader, token: string | undefined): Downloader {
  return async (url, options) => {
    if (!token || (url.host !== gitHubHosts.api && url.host !== gitHubHosts.raw)) return download(url, options);
    try {
      return await download(url, { ...options, authorization: `Bearer ${token}` });
    } catch (error) {
      if (/HTTP 40[13]/.test(errorText(error))) return download(url, options);
      throw error;
    }
  };
}
