import { OstrelError } from '../../../common/errors.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../services.ts';

export async function installBuild({ host }: Services, _installer: string): Promise<{ from: string; to?: string }> {
  if (host.install) refuseNotBuilt('installBuild');
  throw new OstrelError(
    'unavailable',
    'This Tamsel runs without its app window, so it cannot install a build on this PC.',
  );
}
