import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { allowNetHost } from '../../media/opening/net-hosts.ts';
import { listPathHere } from '../../media/paths/list-path-here.ts';
import { readPathHere } from '../../media/paths/read-path-here.ts';
import { writePathHere } from '../../media/paths/write-path-here.ts';
import { allowWritten } from '../../security/writing-needs.ts';
import type { Handler } from '../registrar.ts';
import { pathHere } from './path-here.ts';

export const readPath: Handler<'files.readPath'> = (params, { services }) =>
  readPathHere(services.paths, pathHere(services, params), params.since);

export const writePath: Handler<'files.writePath'> = (params, { services, scope }) => {
  const path = pathHere(services, params);
  // An agent was asked for it before its call came here.
  if (isOwnWindowOrDevice(scope)) allowWritten(services, path, params.text);
  return writePathHere(services.paths, path, params.text, params.base);
};

export const listPath: Handler<'files.listPath'> = (params, { services }) => listPathHere(pathHere(services, params));

export const allowHost: Handler<'files.allowHost'> = ({ host }, { services: { kv, clock } }) => ({
  host: allowNetHost(kv, host, clock.now()),
});
