import { BlockList, isIPv4 } from 'node:net';
import { tryParseUrl } from '../../../../common/web-hosts.ts';

export const gitHubHosts = {
  web: 'github.com',
  api: 'api.github.com',
  raw: 'raw.githubusercontent.com',
  archive: 'codeload.github.com',
} as const;

const specialRanges = new BlockList();
for (const range of [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.88.99.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/3',
]) {
  const [network = '', prefix] = range.split('/');
  specialRanges.addSubnet(network, Number(prefix));
}

export function isPublicIPv4(address: string): boolean {
  return isIPv4(address) && !specialRanges.check(address);
}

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
