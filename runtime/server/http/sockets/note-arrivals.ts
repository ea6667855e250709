import type { WebSocket } from 'ws';
import type { RpcEvent } from '../../../../common/rpc.ts';
import type { Clock } from '../../../../common/time/clock.ts';

/**
 * For each new line that goes to a page, `arrived` gets the time at which it went once the page has it: a browser answers a ping
 * behind all that came before. The function that this gives sees every event before it is sent.
 */
export function noteArrivals(
  socket: WebSocket,
  clock: Pick<Clock, 'now'>,
  arrived: (at: number) => void,
): (frame: RpcEvent) => void {
  socket.on('pong', (data) => {
    const at = Number(String(data) || Number.NaN);
    if (Number.isFinite(at) && at <= clock.now()) arrived(at);
  });
  return ({ event }) => {
    if (event === 'message.created') setImmediate(() => socket.ping(String(clock.now())));
  };
}
