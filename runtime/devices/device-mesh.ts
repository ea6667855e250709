import type { WebSocket } from 'ws';
import type { SentNotice } from '../../common/notices.ts';
import type { LinkRole } from './link-role.ts';

/** What the runtime needs of the links to other devices so far. The mesh itself is not built yet. */
export interface DeviceMesh {
  /** Pushes a notice to the owner's devices that are linked to other PCs. */
  relayNotice(notice: SentNotice): Promise<void>;
  /** Runs the handshake on a socket that another PC opened. */
  accept(socket: WebSocket, remote: string): Promise<void>;
  /** The socket is about to be cut for its silence. */
  markSilent(socket: WebSocket): void;
  isOnline(deviceId: string): boolean;
  /** It runs an older version, and is linked only for its update. */
  isOutdated(deviceId: string): boolean;
  call(
    deviceId: string,
    method: string,
    params: unknown,
    options?: { timeoutMs?: number; signal?: AbortSignal },
  ): Promise<unknown>;
  /** Tells every linked PC that this one goes. */
  bye(reason: 'left'): Promise<void>;
  /** Serves a method to linked PCs of these roles. */
  register(method: string, handler: PeerHandler, roles: readonly LinkRole[]): void;
}

type PeerHandler = (params: unknown, callerDeviceId: string) => unknown;
