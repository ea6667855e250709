import { appMethods } from '../../../common/methods/apps.ts';
import { passesSecretOn } from '../../security/agent-need.ts';
import { registrar } from '../registrar.ts';
import {
  addConnectors,
  checkNewConnectors,
  listConnectedApps,
  reconnectApp,
  removeConnector,
  setConnectorToken,
  switchConnector,
} from './apps.ts';

export const registerAppsRpc = registrar(appMethods, {
  'apps.list': { agent: 'open', secure: true, run: listConnectedApps },
  'apps.reconnect': { agent: 'accounts', secure: true, run: reconnectApp },
  'apps.setEnabled': { agent: 'accounts', secure: true, run: switchConnector },
  'apps.remove': { agent: 'accounts', secure: true, run: removeConnector },
  'apps.setToken': { agent: 'accounts', secure: true, lasts: true, run: setConnectorToken },
  'apps.validateAdd': { agent: 'open', secure: true, run: checkNewConnectors },
  'apps.add': { agent: 'accounts', secure: true, lasts: passesSecretOn, run: addConnectors },
});
