import type { WebSocket } from 'ws';
import { localAddressGone } from '../listener/own-addresses.ts';

export const maxFrameBytes = 8 * 1024 * 1024;

/** Carries frames in order, both ways: a WebSocket, a tunnel through the relay, or a direct path. */
export interface LinkWire {
  /** `left`: the frame waits here no longer. */
  send(frame: string | Uint8Array, left?: () => void): void;
  close(code?: number, reason?: string): void;
  onMessage(listener: (frame: Uint8Array, isText: boolean) => void): void;
  /** May be called more than once: an error, then the close. */
  onClose(listener: (code: number, reason: unknown) => void): void;
  /** Reads nothing more for a while, which slows the other side. A wire that shares its way with others cannot. */
  pause?(): void;
  resume?(): void;
  /** For the caller to say that a handshake went through. */
  trusted?(): void;
}

export const silentCode = 4008;
const errorCode = 1006;
const maxErrorChars = 80;
const silentSockets = new WeakSet<WebSocket>();

/** Its wire will say that it was cut for its silence. */
export function markSilent(socket: WebSocket): void {
  silentSockets.add(socket);
}

/** `localAddress` is this PC's end of it. */
export function socketWire(socket: WebSocket, localAddress?: string): LinkWire {
  const madeAt = Date.now();
  return {
    send: (frame, left) => socket.send(frame, left),
    pause: () => socket.pause(),
    resume: () => socket.resume(),
    close(code, reason) {
      // The other side's own close comes after all that it has sent.
      socket.resume();
      socket.close(code, reason);
    },
    onMessage: (listener) =>
      void socket.on('message', (data: Buffer | ArrayBuffer | Buffer[], isBinary) =>
        listener(Array.isArray(data) ? Buffer.concat(data) : bytesOf(data), !isBinary),
      ),
    onClose(listener) {
      socket.on('close', (code, reason) =>
        listener(silentSockets.has(socket) ? silentCode : code, reason.toString().slice(0, maxErrorChars)),
      );
      socket.on('error', (error: NodeJS.ErrnoException) =>
        listener(errorCode, {
          error: error.code ?? error.message.slice(0, maxErrorChars),
          syscall: error.syscall,
          localGone: localAddressGone(localAddress),
          ageMs: Date.now() - madeAt,
          buffered: socket.bufferedAmount,
        }),
      );
    },
  };
}

/** The same bytes, not copied. */
function bytesOf(data: Buffer | ArrayBuffer): Uint8Array {
  return data instanceof ArrayBuffer ? new Uint8Array(data) : new Uint8Array(data.buffer, data.byteOffset, data.length);
}
