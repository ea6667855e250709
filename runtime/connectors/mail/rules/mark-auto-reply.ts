import { type ConnectorTransport, connectorHas } from '../../../../common/connectors/transports.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { appSource, type Origin } from '../../../../common/origin.ts';

interface AppConnector {
  transport: ConnectorTransport;
}

/** Mail that is sent in work which new mail started says so, so that two machines never answer each other for ever. */
export function markAutoReply(
  connector: AppConnector,
  args: JsonObject,
  origin: Pick<Origin, 'source'> | undefined,
  connectorOf: (appId: string) => AppConnector | undefined,
): JsonObject {
  const prefix = appSource('');
  const { source = '' } = origin ?? {};
  const isStartedByMail =
    source.startsWith(prefix) && connectorHas(connectorOf(source.slice(prefix.length)), 'letters');
  return connectorHas(connector, 'letters') && isStartedByMail ? { ...args, autoReplied: true } : args;
}
