import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { readConnectorTarget } from '../../../common/methods/apps.ts';
import { isConnectorTransport } from '../../../common/records/connected-app.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import type { Handler } from '../registrar.ts';

export const listConnectedApps: Handler<'apps.list'> = (_, { services }) => services.apps.list();

/** A device must say which connector it saw; whoever calls by hand may give the id alone. */
export const reconnectApp: Handler<'apps.reconnect'> = (params, { services, scope }) => {
  const { id, name, transport } = params;
  const isTarget = scope.kind === 'device' || (typeof name === 'string' && isConnectorTransport(transport));
  return services.apps.reconnect(id, isTarget ? readConnectorTarget(sentOf(params)) : undefined);
};

export const switchConnector: Handler<'apps.setEnabled'> = ({ id, name, transport, enabled }, { services }) => {
  services.apps.mutate({ kind: 'setEnabled', id, name, transport, enabled });
  return { ok: true };
};

export const removeConnector: Handler<'apps.remove'> = ({ id, name, transport }, { services }) => {
  services.apps.mutate({ kind: 'remove', id, name, transport, allowMailRemoval: transport === 'mail' });
  return { ok: true };
};

export const setConnectorToken: Handler<'apps.setToken'> = ({ id, name, transport, secretId }, { services }) => {
  if (transport !== 'http' || typeof secretId !== 'string') rejectParam('target', 'an HTTP connector and secret id');
  services.apps.mutate({ kind: 'setToken', id, name, transport, secretId });
  return { ok: true };
};

export const checkNewConnectors: Handler<'apps.validateAdd'> = ({ entries }, { services }) => {
  services.apps.validateAdd(entries);
  return { ok: true };
};

export const addConnectors: Handler<'apps.add'> = ({ entries }, { services, scope }) => {
  services.apps.mutate({ kind: 'add', entries }, { byPerson: isOwnWindowOrDevice(scope) });
  return { ok: true };
};
