import type { ServerResponse } from 'node:http';
import type { CallerScope, RpcFrame, RpcReply, RpcRequest } from '../../../common/rpc.ts';
import { BaseConnection } from './rpc-connection.ts';
import type { RpcHub } from './rpc-hub.ts';

/** One request on a connection of its own, which ends with the answer or once the caller has gone. */
export function rpcCallOnce(
  hub: RpcHub,
  scope: CallerScope,
  request: RpcRequest,
  caller: Pick<ServerResponse, 'destroyed' | 'once'>,
) {
  return new Promise<RpcReply>((resolve) => {
    const connection = new OneCallConnection(request.id, resolve);
    hub.attach(connection, scope);
    caller.once('close', () => connection.close());
    if (caller.destroyed) connection.close();
    connection.deliver(request);
  });
}

class OneCallConnection extends BaseConnection {
  constructor(
    private readonly id: number,
    private readonly answer: (reply: RpcReply) => void,
  ) {
    super();
  }

  send(frame: RpcFrame): void {
    if ('event' in frame) return;
    this.answer(frame);
    this.ended();
  }

  close(): void {
    this.send({ id: this.id, error: { code: 'unavailable', message: 'The call ended before its answer.' } });
  }
}
