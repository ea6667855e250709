import { OstrelError } from '../../../common/errors.ts';
import { readOptionalBoolean, readOptionalString } from '../../../common/fields/params.ts';
import type { RpcHandler, RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { restoreStatus } from '../backup/restore-status.ts';
import { is, nullable, takes } from '../schema.ts';

export function addRestartMethods(registry: RpcRegistry): void {
  registry.add(
    'system.restartReadiness',
    { agent: 'open', secure: true, params: takes('Whether a restart now would interrupt work.') },
    (_, { extras }) => extras.system.restartReadiness(),
  );
  registry.add(
    'system.prepareRestart',
    {
      agent: 'setup',
      secure: true,
      params: takes('The updater pauses all work before it stops the app.', {
        cancel: nullable(is.boolean),
        to: nullable(is.text(64)),
      }),
    },
    prepareRestart,
  );
  registry.add(
    'system.restoreStatus',
    { agent: 'open', secure: true, params: takes('The restore that waits for a restart, and the last one.') },
    (_, { services: { paths, host } }) => restoreStatus(paths.data, host.restart !== undefined),
  );
  registry.add(
    'system.restartRuntime',
    { agent: 'setup', secure: true, params: takes('Restarts the runtime, which applies a staged restore.') },
    restartRuntime,
  );
}

const prepareRestart: RpcHandler = async (params, { scope, extras }) => {
  if (scope.kind !== 'owner' || !scope.main) {
    throw new OstrelError(
      'forbidden',
      "system.prepareRestart is the desktop updater's own step right before it stops the app. To install a build I call system.install: it pauses the work, installs and restarts the app the way an update does, and the next start tells me whether it landed.",
    );
  }
  const cancel = readOptionalBoolean(params, 'cancel') ?? false;
  await extras.system.prepareRestart(cancel, readOptionalString(params, 'to', { max: 64 }));
  return { ok: true };
};

const restartRuntime: RpcHandler = async (_, { services: { host, log } }) => {
  if (!host.restart)
    throw new OstrelError('unavailable', 'This runtime cannot restart itself. Restart Tamsel to finish.');
  log.info('restart requested');
  await host.restart();
  return { ok: true };
};
