import { desktopApi, phoneHostPort } from '../hosts.ts';
import { pageVisible } from '../layout.ts';
import { portOpener } from './open-port.ts';
import { rpc } from './rpc.ts';
import type { Link, RpcClient } from './rpc-client.ts';

/** Opens the link over this client's carrier, and keeps it open. */
export function startLink(): void {
  if (phoneHostPort) void import('../../phone/start-phone.ts').then(({ startPhone }) => startPhone());
  else void rpc.start(desktopApi ? portOpener(desktopApi) : openWebApp);
  // A network that is back, or a phone taken out of the pocket, need not wait for the next attempt.
  addEventListener('online', () => rpc.wake());
  // The link may go on all the same: to this PC, it needs no network.
  addEventListener('offline', () => rpc.wake(true));
  pageVisible.subscribe((visible) => visible && rpc.wake());
}

/** Its cryptography is no part of the first screen. */
async function openWebApp(client: RpcClient): Promise<Link> {
  return (await import('./open-socket.ts')).openSocket(client);
}
