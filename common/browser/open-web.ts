import { domainAllowed } from '../web-hosts.ts';

/** What of the web is open to an agent. */
export interface OpenWeb {
  /** With all that lies under them. */
  sites: string[];
  /** These alone: a yes for a search engine opens no mailbox under its name, where the person is signed in. */
  hosts?: string[];
}

export function isOpenIn({ sites, hosts }: OpenWeb, site: string): boolean {
  return domainAllowed(sites, site) || hosts?.includes(site) === true;
}
