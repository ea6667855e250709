import type { CallSeat } from '../../calls/call-service.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';

export function callSeatOf(_context: RpcContext): CallSeat {
  return refuseNotBuilt('callSeatOf');
}
