import type { SecretInfo } from '../../../common/records/secret.ts';
import { registrableDomain, siteSources } from '../../net/sites.ts';
import { rulesOfKind } from './kind-rules.ts';
import type { SecretVault } from './secret-vault.ts';

const searchServices = [
  { name: 'Brave Search', word: /\bbrave\b/i, domain: 'api.search.brave.com' },
  { name: 'Tavily', word: /\btavily\b/i, domain: 'api.tavily.com' },
  { name: 'Keenable', word: /\bkeenable\b/i, domain: 'api.keenable.ai' },
] as const;

type SearchService = (typeof searchServices)[number];
export type SearchServiceName = SearchService['name'];

/** The stored key that the web search works with, or without a service the address of a SearXNG. */
export function searchSecret(
  secrets: Pick<SecretVault, 'list'>,
): { secret: SecretInfo; service?: SearchService } | undefined {
  const alone = secrets.list().filter(({ group }) => !group);
  for (const service of searchServices) {
    // A key of another site stays there, whatever its name says.
    const isFor = ({ label, source = '' }: SecretInfo) => {
      const site = siteSources(source).map(registrableDomain)[0];
      return site ? site === registrableDomain(service.domain) : service.word.test(label);
    };
    const secret = alone.find((one) => rulesOfKind(one.kind).isKey && isFor(one));
    if (secret) return { secret, service };
  }
  const searx = alone.find(({ label, kind }) => /searx/i.test(label) && !['card', 'password', 'totp'].includes(kind));
  return searx && { secret: searx };
}
