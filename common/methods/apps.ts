import type { ConnectorTransport } from '../connectors/transports.ts';
import { is } from '../fields/is.ts';
import { type Params, rejectParam, rejectUnknownParams } from '../fields/params.ts';
import { isPlainObject, type JsonObject } from '../json.ts';
import {
  type ConnectedApp,
  type ConnectorProblem,
  type ConnectorTarget,
  isConnectorId,
  isConnectorTransport,
  maxAddedConnectors,
  type NewConnector,
} from '../records/connected-app.ts';
import { reading, repeatable } from './method.ts';

/** A batch as it came: nothing inside an entry is checked yet. */
export interface SentConnector {
  name: string;
  entry: JsonObject;
}

export function readConnectorTarget({ id, name, transport }: Params): ConnectorTarget {
  return isConnectorId(id) && typeof name === 'string' && name.trim() && isConnectorTransport(transport)
    ? { id, name, transport }
    : rejectParam('target', 'a connector id, name and transport');
}

const partOfTarget = <Key extends keyof ConnectorTarget>(key: Key) =>
  is.field<ConnectorTarget[Key]>({ type: 'string' }, (params) => readConnectorTarget(params)[key]).unlisted();

/** The connector as `apps.list` gave it; a call that names an older state of it is refused. */
const target = { id: partOfTarget('id'), name: partOfTarget('name'), transport: partOfTarget('transport') };

const appId = is
  .field<string>({ type: 'string' }, ({ id }) => (isConnectorId(id) ? id : rejectParam('id', 'an app id')))
  .unlisted();

const entries = is
  .field<SentConnector[], readonly NewConnector[]>({}, (params, key) => {
    const list = params[key];
    if (!Array.isArray(list) || list.length > maxAddedConnectors) {
      rejectParam(key, `a connector list of at most ${maxAddedConnectors} entries`);
    }
    return list.map((sent) => readPair(sent, key));
  })
  .unlisted()
  .about('Pairs of `name` and `entry`, the server as `connectors/mcp.json` holds it.');

function readPair(sent: unknown, key: string): SentConnector {
  if (!isPlainObject(sent)) rejectParam(key, 'name and entry pairs');
  rejectUnknownParams(sent, ['name', 'entry']);
  const { name, entry } = sent;
  return typeof name === 'string' && isPlainObject(entry) ? { name, entry } : rejectParam(key, 'name and entry pairs');
}

export const appMethods = {
  'apps.list': reading<ConnectedApp[]>().takesOnly('The connected apps and mailboxes with their state.'),
  'apps.problems': reading<ConnectorProblem[]>().takesOnly(
    'What is wrong in the files that name apps. An entry with a problem is not connected.',
  ),
  'apps.reconnect': repeatable<ConnectedApp>().takesOnly(
    'Connects an app again. One that needs a sign-in opens its page for the person.',
    {
      id: appId,
      name: is.anything<string>(),
      transport: is.anything<ConnectorTransport>(),
      allow: is.text(64).maybe().about('The key of what the app waits for, which the person allows with this call.'),
    },
  ),
  'apps.setEnabled': repeatable().takesOnly('Turns a connected app on or off.', {
    ...target,
    enabled: is.boolean,
  }),
  'apps.remove': repeatable().takesOnly('Removes a connected app. Its tools go, and its sign-in ends.', target),
  'apps.setToken': repeatable().takesOnly('Makes a stored secret the token of a remote app.', {
    ...target,
    secretId: is.anything<string>(),
  }),
  'apps.validateAdd': repeatable().takesOnly('Checks new apps as apps.add would, and changes nothing.', { entries }),
  'apps.add': repeatable().takesOnly('Adds remote MCP servers or local MCP programs, and connects them.', { entries }),
};
