import { cleanLine, firstChars } from '../../../common/text/cut-text.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';

/** Nothing for a caller that is not a paired device. */
export function callerDeviceName({ scope, services }: RpcContext): string | undefined {
  if (scope.kind !== 'device') return undefined;
  const name = services.pcs.store.get(scope.deviceId)?.name ?? '';
  return firstChars(cleanLine(name), 60) || 'a phone';
}
