import { errorText } from '../../../common/errors.ts';
import { githubApiHeaders } from '../../models/github/device-flow.ts';
import type { Services } from '../../services.ts';
import { githubSite } from './github-site.ts';
import { readStarConsent, storeStarConsent } from './star-consent.ts';

export type TokenSource = () => Promise<string | undefined>;
type StarResult = 'no-consent' | 'already' | 'signed-out' | 'failed' | 'starred';

const timeoutMs = 20_000;

export async function starRepository(services: Services, tokenSource: TokenSource): Promise<StarResult> {
  const { log } = services;
  const consent = readStarConsent(services);
  if (consent?.answer !== 'yes') return 'no-consent';
  if (consent.starredAt) return 'already';
  const { api, repository } = githubSite(services.outside);
  if (!repository) {
    log.warn('star: this build names no repository');
    return 'failed';
  }
  const token = await tokenSource();
  if (!token) return 'signed-out';

  const status = await put(`${api}/user/starred/${repository}`, token).catch((error) =>
    log.warn('star: GitHub not reached', { error: errorText(error) }),
  );
  if (status !== 204) {
    if (status) log.warn('star: GitHub refused', { status });
    return 'failed';
  }
  storeStarConsent(services, { ...consent, starredAt: services.clock.now() });
  log.info(`star: ${repository} starred after the person's yes`);
  return 'starred';
}

async function put(address: string, token: string): Promise<number> {
  const response = await fetch(address, {
    method: 'PUT',
    headers: { ...githubApiHeaders(token), 'content-length': '0' },
    signal: AbortSignal.timeout(timeoutMs),
  });
  await response.body?.cancel();
  return response.status;
}
