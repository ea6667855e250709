import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';

const maxWaiting = 64;

/**
 * Serves the pipelined requests of a connection one after another. An answer that waits behind another never hears
 * that its client has gone, so one begun early would keep its open file or its event stream for ever.
 */
export function answerInOrder(serve: (request: IncomingMessage, response: ServerResponse) => unknown): RequestListener {
  const waiting = new WeakMap<Socket, number>();
  const count = (socket: Socket, change: number) => {
    const total = (waiting.get(socket) ?? 0) + change;
    waiting.set(socket, total);
    return total;
  };
  return (request, response) => {
    const { socket } = request;
    if (response.socket) return serve(request, response);
    if (count(socket, 1) > maxWaiting) return socket.destroy();
    // A moment later: the event comes in the middle of handing the socket over.
    return response.once('socket', () =>
      queueMicrotask(() => {
        count(socket, -1);
        if (!socket.destroyed) serve(request, response);
      }),
    );
  };
}
