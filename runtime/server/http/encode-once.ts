import type { RpcEvent } from '../../../common/rpc.ts';

/** An event goes to many clients as one frame: they share its bytes, in the making and in their send queues. */
export function encodeOnce(encode: (frame: RpcEvent) => string): (frame: RpcEvent) => Buffer {
  const encoded = new WeakMap<RpcEvent, Buffer>();
  return (frame) => {
    const bytes = encoded.get(frame) ?? Buffer.from(encode(frame));
    encoded.set(frame, bytes);
    return bytes;
  };
}
