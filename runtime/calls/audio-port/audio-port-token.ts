import { systemId } from '../../../common/ids.ts';
import { newToken } from '../../../machine/companies/new-token.ts';
import { audioPortSecretId } from '../../security/secrets/secret-refusal.ts';
import type { Services } from '../../services.ts';

/** Nothing when there is none yet, or when it cannot be read. */
export async function storedPortToken({ secrets }: Pick<Services, 'secrets'>): Promise<string | undefined> {
  if (!secrets.find(audioPortSecretId)) return undefined;
  return secrets.use(audioPortSecretId, systemId, '127.0.0.1').catch(() => undefined);
}

/** Whoever holds the old token gets in no more. */
export async function newPortToken({ secrets }: Pick<Services, 'secrets'>): Promise<string> {
  const value = newToken('runtime');
  await secrets.save({
    id: audioPortSecretId,
    label: 'Tamsel Audio Port token',
    kind: 'token',
    value,
    route: 'tamsel',
    description:
      'Lets apps on this PC send and hear call audio on the Audio Port (ws://127.0.0.1…/calls/audio). Settings › Calls shows it; rotate it there.',
  });
  return value;
}
