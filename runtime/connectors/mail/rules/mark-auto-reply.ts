import type { JsonObject } from '../../../../common/json.ts';
import { appSource, type Origin } from '../../../../common/origin.ts';

interface AppConnector {
  transport: string;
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
  const isStartedByMail = source.startsWith(prefix) && connectorOf(source.slice(prefix.length))?.transport === 'mail';
  return connector.transport === 'mail' && isStartedByMail ? { ...args, autoReplied: true } : args;
}
