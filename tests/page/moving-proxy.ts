import { createServer, request as httpRequest } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { onTestFinished } from 'vitest';

/** The network of a phone, in which names and addresses lead where the test says, and nowhere else. */
export class MovingProxy {
  readonly #open = new Set<Socket>();
  #routes: Record<string, string> = {};
  #port = 0;

  static async start(): Promise<MovingProxy> {
    const proxy = new MovingProxy();
    const server = createServer(({ url = '', method, headers, socket }, response) => {
      const { hostname, port, pathname, search } = new URL(url);
      const host = proxy.#routes[hostname];
      if (!host) return socket.destroy();
      const onward = httpRequest({ host, port, path: pathname + search, method, headers }, (answer) => {
        response.writeHead(answer.statusCode ?? 502, answer.headers);
        answer.pipe(response);
      });
      onward.on('error', () => socket.destroy());
      response.req.pipe(onward);
    });
    server.on('connect', ({ url = '' }, socket: Socket) => {
      const { hostname, port } = new URL(`http://${url}`);
      const host = proxy.#routes[hostname];
      if (!host) return socket.destroy();
      const onward = connect(Number(port), host, () => socket.write('HTTP/1.1 200 OK\r\n\r\n'));
      for (const [from, to] of [
        [socket, onward],
        [onward, socket],
      ] as const) {
        proxy.#open.add(from);
        from.on('error', () => {});
        from.on('close', () => to.destroy());
        from.pipe(to);
      }
    });
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    proxy.#port = (server.address() as AddressInfo).port;
    onTestFinished(() => void server.close());
    return proxy;
  }

  get server(): string {
    return `http://127.0.0.1:${this.#port}`;
  }

  /** From one moment to the next, as a router does it. */
  lead(routes: Record<string, string>): void {
    this.#routes = routes;
    for (const socket of this.#open) socket.destroy();
    this.#open.clear();
  }
}
