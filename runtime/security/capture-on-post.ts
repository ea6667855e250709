import { OstrelError } from '../../common/errors.ts';
import { findSecrets } from '../../common/redaction/find-secrets.ts';
import { ifBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';

export function refuseKeysWithoutVault({ secrets }: Services, text: string): void {
  if (ifBuilt(secrets) || findSecrets(text).length === 0) return;
  const message =
    'It seems to hold a key or password, and Tamsel cannot keep those safe yet. Take it out and send again.';
  throw new OstrelError('unavailable', message, { details: { notBuilt: 'secrets' } });
}
