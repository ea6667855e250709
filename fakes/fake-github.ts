import { createServer, type IncomingHttpHeaders } from 'node:http';
import { closeAtOnce, listenOnLoopback } from './loopback.ts';

/** GitHub on loopback, as far as signing in, starring and listing releases go. It knows one token. */
export class FakeGitHub {
  readonly token = 'fake-github-token';
  readonly requests: { method?: string; url?: string; headers: IncomingHttpHeaders }[] = [];
  /** As "owner/name". */
  readonly starred = new Set<string>();
  /** The answers of the device flow; the last poll's is repeated. */
  deviceFlow: { code?: object; polls: object[] } = { polls: [] };

  /** Each page of the releases, whatever the repository. */
  releases: object[][] = [];

  readonly #server = createServer(({ method, url, headers }, response) => {
    this.requests.push({ method, url, headers });
    const repository = method === 'PUT' ? /^\/user\/starred\/([^/]+\/[^/]+)$/.exec(url ?? '')?.[1] : undefined;
    const { code, polls } = this.deviceFlow;
    if (url === '/login/device/code') response.end(JSON.stringify(code));
    else if (url === '/login/oauth/access_token')
      response.end(JSON.stringify(polls.length > 1 ? polls.shift() : polls[0]));
    else if (url?.startsWith('/repos/')) {
      const page = Number(new URL(url, 'http://github').searchParams.get('page'));
      if (this.releases[page]) response.setHeader('link', '<http://github/next>; rel="next"');
      response.end(JSON.stringify(this.releases[page - 1] ?? []));
    } else if (headers.authorization !== `Bearer ${this.token}`)
      response.writeHead(401).end('{"message":"Bad credentials"}');
    else if (url === '/user') response.end('{"login":"octo"}');
    else if (!repository) response.writeHead(404).end('{"message":"Not Found"}');
    else {
      this.starred.add(repository);
      response.writeHead(204).end();
    }
  });

  /** Gives the address for `TAMSEL_GITHUB_API`. */
  async listen(): Promise<string> {
    return listenOnLoopback(this.#server);
  }

  close(): void {
    closeAtOnce(this.#server);
  }
}
