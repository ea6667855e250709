import type { JsonObject } from '../../../../common/json.ts';
import type { Origin } from '../../../../common/origin.ts';
import { refuseNotBuilt } from '../../../not-built.ts';

interface AppConnector {
  transport: string;
}

/** Mail that is sent in work which new mail started says so, so that two machines never answer each other for ever. */
export function markAutoReply(
  _connector: AppConnector,
  _args: JsonObject,
  _origin: Origin | undefined,
  _connectorOf: (appId: string) => AppConnector | undefined,
): JsonObject {
  return refuseNotBuilt('automatic mail');
}
