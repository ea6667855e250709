import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { onlyColleaguesFollow, otherPcs } from '../../backup/restore/other-pcs.ts';
import { restoreStatus } from '../backup/restore-status.ts';
import type { Handler } from '../registrar.ts';

export const getRestartReadiness: Handler<'system.restartReadiness'> = (_, { extras }) =>
  extras.system.restartReadiness();

export const getRestoreStatus: Handler<'system.restoreStatus'> = async (_, { services: { paths, host, pcs } }) =>
  dropUndefined({
    ...(await restoreStatus(paths.data, host.restart !== undefined)),
    others: otherPcs(pcs),
    colleaguesFollow: onlyColleaguesFollow(pcs) || undefined,
  });

export const prepareRestart: Handler<'system.prepareRestart'> = async (params, { scope, extras }) => {
  if (scope.kind !== 'owner' || !scope.main) {
    throw new OstrelError(
      'forbidden',
      "system.prepareRestart is the desktop updater's own step right before it stops the app. To install a build I call system.install: it pauses the work, installs and restarts the app the way an update does, and the next start tells me whether it landed.",
    );
  }
  await extras.system.prepareRestart(params.cancel ?? false, params.to);
  return { ok: true };
};

export const restartRuntime: Handler<'system.restartRuntime'> = async (_, { services: { host, log } }) => {
  if (!host.restart)
    throw new OstrelError('unavailable', 'This runtime cannot restart itself. Restart Tamsel to finish.');
  log.info('restart requested');
  await host.restart();
  return { ok: true };
};
