import { generateKeyPairSync, verify } from 'node:crypto';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import { text } from 'node:stream/consumers';
import { asObject, asObjects, asText, type JsonObject } from '../common/json.ts';
import { dayMs, hourMs } from '../common/time/durations.ts';
import { closeAtOnce, listenOnLoopback } from './loopback.ts';

interface StoredDocument {
  fields: JsonObject;
  createTime: string;
}

interface Answer {
  status: number;
  body?: object;
}

const project = 'made-up';
const documentsPath = `/v1/projects/${project}/databases/(default)/documents`;
const accessToken = 'access-of-the-team';
const keys = generateKeyPairSync('rsa', { modulusLength: 2048 });

/**
 * The maker's cloud project on loopback: the mailbox, the usage counters and the sign-in of its service account. It
 * takes from strangers what the shipped rules would let in.
 */
export class FakeDocumentStore {
  /** By path, such as "feedback/<id>". */
  readonly documents = new Map<string, StoredDocument>();
  readonly requests: { method?: string; path: string; status: number }[] = [];
  /** Answers every request with this status. */
  broken?: number;
  /** As an older mailbox, it knows no expiry. */
  takesExpiry = true;
  now = () => Date.now();
  #server?: Server;
  #port = 0;

  /** What `receiver.json` says of this project. */
  receiver(publicKey: string) {
    return { publicKey, project, apiKey: 'web-key-of-the-made-up-project', endpoint: this.url };
  }

  /** The key file of the service account that may read the mailbox. */
  keyFile(): string {
    return JSON.stringify({
      type: 'service_account',
      project_id: project,
      private_key_id: 'abc123',
      private_key: keys.privateKey.export({ format: 'pem', type: 'pkcs8' }),
      client_email: `reader@${project}.example`,
    });
  }

  get url(): string {
    return `http://127.0.0.1:${this.#port}`;
  }

  /** Comes back at the same address after `close`. */
  async listen(): Promise<void> {
    this.#server = createServer(async (request, response) => {
      const body = await text(request);
      const { pathname, searchParams } = new URL(request.url ?? '', this.url);
      const path = decodeURIComponent(pathname);
      const answer = this.broken ? { status: this.broken } : this.#answer(request, path, searchParams, body);
      this.requests.push({ method: request.method, path: path.replace(documentsPath, ''), status: answer.status });
      response.writeHead(answer.status, { 'content-type': 'application/json' }).end(JSON.stringify(answer.body ?? {}));
    });
    this.#port = Number(new URL(await listenOnLoopback(this.#server, this.#port)).port);
  }

  close(): void {
    closeAtOnce(this.#server);
  }

  #answer({ method, headers }: IncomingMessage, path: string, query: URLSearchParams, body: string): Answer {
    if (path === '/token') return this.#signIn(new URLSearchParams(body).get('assertion') ?? '');
    const [, collection = '', id] = /^\/([a-z]+)(?:\/([^/]+))?$/.exec(path.replace(documentsPath, '')) ?? [];
    if (method === 'POST' && query.get('key') !== this.receiver('').apiKey) return { status: 403 };
    if (method === 'POST' && path === `${documentsPath}:commit`) return this.#count(JSON.parse(body));
    if (method === 'POST') return this.#create(`${collection}/${query.get('documentId')}`, asObject(JSON.parse(body)));
    if (headers.authorization !== `Bearer ${accessToken}`) return { status: 401 };
    if (!id) return { status: 200, body: this.#page(`${collection}/`, query) };
    const document = this.documents.get(`${collection}/${id}`);
    if (method === 'DELETE') this.documents.delete(`${collection}/${id}`);
    return document ? { status: 200, body: document } : { status: 404 };
  }

  #create(path: string, { fields }: JsonObject): Answer {
    const { v, sealed, exp, ...others } = asObject(fields);
    const size = Buffer.from(asText(asObject(sealed).bytesValue), 'base64').length;
    const lifeMs = exp ? Date.parse(asText(asObject(exp).timestampValue)) - this.now() : dayMs;
    const isReport =
      asObject(v).integerValue === '1' && size > 0 && size < 1_000_000 && Object.keys(others).length === 0;
    const livesWell = lifeMs > 0 && lifeMs <= 31 * dayMs && (this.takesExpiry || !exp);
    if (!/^feedback\/[\w-]{1,64}$/.test(path) || !isReport || !livesWell) return { status: 403 };
    if (this.documents.has(path)) return { status: 409 };
    this.put(path, { v, sealed });
    return { status: 200 };
  }

  put(path: string, fields: JsonObject, createdAt = this.now()): void {
    this.documents.set(path, { fields, createTime: new Date(createdAt).toISOString() });
  }

  /** A counter takes only this hour's use, and grows by one. */
  #count(commit: JsonObject): Answer {
    for (const { transform } of asObjects(commit.writes)) {
      const { document, fieldTransforms } = asObject(transform);
      const path = asText(document).replace(/^.*\/documents\//, '');
      const hour = new Date(Math.floor(this.now() / hourMs) * hourMs).toISOString();
      if (!new RegExp(`^use/${hour.slice(0, 10)}-[a-z]+-${hour.slice(11, 13)}$`).test(path)) return { status: 403 };
      const fields = { ...this.documents.get(path)?.fields };
      for (const { fieldPath, increment } of asObjects(fieldTransforms)) {
        if (asObject(increment).integerValue !== '1') return { status: 403 };
        fields[asText(fieldPath)] = Number(fields[asText(fieldPath)] ?? 0) + 1;
      }
      this.put(path, fields);
    }
    return { status: 200 };
  }

  #page(prefix: string, query: URLSearchParams): object {
    const size = Number(query.get('pageSize'));
    const after = query.get('pageToken') ?? '';
    const paths = [...this.documents.keys()].filter((path) => path.startsWith(prefix) && path > after).sort();
    const documents = paths.slice(0, size).map((path) => ({
      name: `projects/${project}/documents/${path}`,
      createTime: this.documents.get(path)?.createTime,
    }));
    return { documents, nextPageToken: paths.length > size ? paths[size - 1] : undefined };
  }

  #signIn(assertion: string): Answer {
    const [header, claims, signature = ''] = assertion.split('.');
    const isSigned = verify(
      'RSA-SHA256',
      Buffer.from(`${header}.${claims}`),
      keys.publicKey,
      Buffer.from(signature, 'base64url'),
    );
    const { aud } = asObject(JSON.parse(Buffer.from(claims ?? '', 'base64url').toString() || '{}'));
    if (!isSigned || aud !== `${this.url}/token`) return { status: 400 };
    return { status: 200, body: { access_token: accessToken, expires_in: 3600 } };
  }
}
