import { OstrelError } from '../../../common/errors.ts';
import type { Device } from '../../../common/records/device.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { maxDeviceName } from '../../../common/written-limits.ts';
import type { CallSeat } from '../../calls/call-seat.ts';
import { callPersonHere } from '../../calls/log/call-person.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';

export function callSeatOf({ scope, services }: RpcContext): CallSeat {
  if (!isOwnWindowOrDevice(scope)) {
    const message = "Calls are open to the person's own window and devices; an agent joins a call with chat.call.";
    throw new OstrelError('forbidden', message);
  }
  const pc = services.pcs.self();
  const personId = callPersonHere(services);
  return scope.kind === 'device'
    ? { key: scope.deviceId, name: seatName(services.pcs.store.get(scope.deviceId)) || 'a phone', personId }
    : { key: 'pc', name: seatName(pc) || 'This PC', personId };
}

function seatName(device: Device | undefined): string {
  return firstChars(device?.name.replace(/\p{Cc}/gu, '').trim() ?? '', maxDeviceName);
}
