import { tryParseUrl } from '../../../../common/web-hosts.ts';

export const gitHubHosts = {
  web: 'github.com',
  api: 'api.github.com',
  raw: 'raw.githubusercontent.com',
  archive: 'codeload.github.com',
} as const;

export function checkPublicUrl(text: string, allowQuery = false): URL {
  const url = tryParseUrl(text);
  if (url?.hostname.startsWith('[')) throw new Error('Public downloads support IPv4 only.');
  const isPublic =
    url?.protocol === 'https:' &&
    !(url.username || url.password || url.port || url.hash) &&
    (allowQuery || !url.search) &&
    /^[a-z0-9][a-z0-9.-]*\.[a-z]{2,63}$/.test(url.hostname) &&
    !/[\0- \x7f\\]/.test(text);
  if (isPublic) return url;
  throw new Error(
    'Use a public HTTPS URL without credentials, a custom port, or a fragment. User links may not contain a query.',
  );
}
