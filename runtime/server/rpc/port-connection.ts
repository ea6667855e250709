import type { Port } from '../../../common/desktop/port.ts';
import type { RpcConnection } from './rpc-connection.ts';

export function portConnection(port: Port): RpcConnection {
  return {
    send: (frame) => port.post(frame),
    close: () => port.close(),
    onMessage: (listener) => port.onMessage(listener),
    onClose: (listener) => port.onClose(listener),
  };
}
