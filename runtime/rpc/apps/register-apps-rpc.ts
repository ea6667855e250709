import { OstrelError } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { appMethods, readConnectorTarget } from '../../../common/methods/apps.ts';
import { type ConnectedApp, isConnectorTransport } from '../../../common/records/connected-app.ts';
import { type CallerScope, isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { passesSecretOn } from '../../security/agent-need.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { ConnectorChange } from '../../storage/connectors/change-connectors.ts';
import { type Handler, registrar } from '../registrar.ts';

const listConnectedApps: Handler<'apps.list'> = (_, { services, scope }) =>
  services.apps.list().map((app) => appFor(scope, app));

const listProblems: Handler<'apps.problems'> = (_, { services }) => services.apps.problems();

/** A device must say which connector it saw; whoever calls by hand may give the id alone. */
const reconnectApp: Handler<'apps.reconnect'> = async (params, { services, scope }) => {
  const { id, name, transport, allow } = params;
  if (allow) {
    if (!isOwnWindowOrDevice(scope)) throw new OstrelError('forbidden', 'Only the person allows an app.');
    services.apps.consent.allowKeys([allow]);
  }
  const isTarget = scope.kind === 'device' || (typeof name === 'string' && isConnectorTransport(transport));
  return appFor(scope, await services.apps.reconnect(id, isTarget ? readConnectorTarget(sentOf(params)) : undefined));
};

const switchConnector: Handler<'apps.setEnabled'> = ({ id, name, transport, enabled }, { services }) => {
  services.apps.mutate({ kind: 'setEnabled', id, name, transport, enabled });
  return { ok: true };
};

const removeConnector: Handler<'apps.remove'> = ({ id, name, transport }, { services }) => {
  services.apps.mutate({ kind: 'remove', id, name, transport });
  return { ok: true };
};

const setConnectorToken: Handler<'apps.setToken'> = ({ id, name, transport, secretId }, context) => {
  if (transport !== 'http' || typeof secretId !== 'string') rejectParam('target', 'an HTTP connector and secret id');
  changeApps(context, { kind: 'setToken', id, name, transport, secretId });
  return { ok: true };
};

const checkNewConnectors: Handler<'apps.validateAdd'> = ({ entries }, { services }) => {
  services.apps.preview({ kind: 'add', entries });
  return { ok: true };
};

const addConnectors: Handler<'apps.add'> = ({ entries }, context) => {
  changeApps(context, { kind: 'add', entries });
  return { ok: true };
};

export const registerAppsRpc = registrar(appMethods, {
  'apps.list': { agent: 'open', secure: true, run: listConnectedApps },
  'apps.problems': { agent: 'open', secure: true, run: listProblems },
  'apps.reconnect': { agent: 'accounts', secure: true, run: reconnectApp },
  'apps.setEnabled': { agent: 'accounts', secure: true, run: switchConnector },
  'apps.remove': { agent: 'accounts', secure: true, run: removeConnector },
  'apps.setToken': { agent: 'accounts', secure: true, lasts: true, run: setConnectorToken },
  'apps.validateAdd': { agent: 'open', secure: true, run: checkNewConnectors },
  'apps.add': { agent: 'accounts', secure: true, lasts: passesSecretOn, run: addConnectors },
});

/** What an app waits for is told whole, with values that only the person may read. */
function appFor(scope: CallerScope, app: ConnectedApp): ConnectedApp {
  return isOwnWindowOrDevice(scope) ? app : { ...app, waits: undefined };
}

/** The person allows what they write themselves. An agent was asked for it before its call came here. */
function changeApps({ services, scope }: RpcContext, change: ConnectorChange): void {
  const byPerson = isOwnWindowOrDevice(scope);
  if (byPerson) services.apps.consent.allow(services.apps.preview(change));
  services.apps.mutate(change, { byPerson });
}
