// The desktop window's link: a message port that the desktop process hands over.
import type { desktopApi } from '../hosts.ts';
import { followIds } from './enter-company.ts';
import type { Link, RpcClient } from './rpc-client.ts';

// Taken as the page loads, so that a script which replaces them later can neither read the port nor take it over.
const { apply, getOwnPropertyDescriptor } = Reflect;
const { close, postMessage, start } = MessagePort.prototype;
const { addEventListener } = EventTarget.prototype;
const readData = getOwnPropertyDescriptor(MessageEvent.prototype, 'data')?.get;

type Api = NonNullable<typeof desktopApi>;

export function portOpener(api: Api): (client: RpcClient) => Promise<Link> {
  let connector: ReturnType<Api['claimConnector']> | undefined;
  try {
    connector = api.claimConnector();
  } catch (error) {
    console.error('[ui] runtime connector already claimed', error);
  }
  const open = (client: RpcClient) =>
    new Promise<ReturnType<typeof wrapPort>>((resolve, reject) => {
      if (!connector) throw new Error('The runtime is not running.');
      connector((port, error) => {
        try {
          if (error) throw error;
          resolve(wrapPort(port, (frame) => client.receiveFrame(frame)));
        } catch (failure) {
          reject(failure);
        }
      });
    });
  return async (client) => {
    const link = await open(client);
    const ended = link.closed.then(() => Promise.reject(new Error('port closed')));
    try {
      await Promise.race([followIds(client, link), ended]);
      return link;
    } catch (error) {
      link.close();
      throw error;
    }
  };
}

function wrapPort(port: unknown, receive: (frame: unknown) => void): Link & { close(): void } {
  try {
    // Refuses whatever is not a real port. Its messages come in a later task, when the listener stands.
    apply(start, port, []);
  } catch {
    throw new Error('The runtime port is not a MessagePort.');
  }
  apply(addEventListener, port, ['message', (event: Event) => receive(readData && apply(readData, event, []))]);
  return {
    send: (request) => apply(postMessage, port, [request]),
    closed: new Promise((resolve) => apply(addEventListener, port, ['close', () => resolve()])),
    close: () => apply(close, port, []),
  };
}
