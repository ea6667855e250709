import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { sandboxDocument } from '../../../common/blocks/sandbox-document.ts';
import { sandboxHeaders, windowPageHeaders } from '../../../common/content-policy.ts';
import { readShellAddress, type ShellAddress, shellAddress } from '../../../common/desktop/shell-addresses.ts';
import { errorData } from '../../../common/error-data.ts';
import { isFileId } from '../../../common/ids.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { readHead } from '../../../machine/files/read-window.ts';
import { regularFile } from '../../../machine/files/regular-file.ts';
import { safePath } from '../../../machine/files/safe-path.ts';
import { sniffMime } from '../../../machine/files/sniff-mime.ts';
import { staticContentType } from '../../../machine/files/static-content-type.ts';
import { storedFilePath } from '../../../machine/files/stored-file-path.ts';
import { turnFile } from '../../../machine/files/turn-file.ts';
import type { PageAnswer, PageRequest } from '../../platform/shell.ts';
import type { RuntimeClient } from '../../runtime/runtime-client.ts';
import { fileAnswer } from './file-answer.ts';

interface AppAddressesOptions {
  /** The folder of the built pages. */
  ui: string;
  /** An update may replace the pages while the app runs. */
  holdsUi?: boolean;
  /** The company's folder. */
  data: string;
  rpc: Pick<RuntimeClient, 'ready' | 'call'>;
}

const runtimeWaitMs = 15 * secondMs;
const fetchWaitMs = 10 * minuteMs;
const always = { 'X-Content-Type-Options': 'nosniff' };
const picturePolicy = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; sandbox";
/** Anybody can have sent the file: nothing in it may run. */
const filePolicy = "default-src 'none'; img-src 'self' data:; media-src 'self'; style-src 'unsafe-inline'; sandbox";
const appOrigin = shellAddress('app', 'app', '');

const notFound = refusal(404, 'Not found.');

/** Answers the app's own addresses for its window: the page, what agents made for it to frame, and stored files. */
export class AppAddresses {
  readonly #files: PageFiles;

  constructor(private readonly options: AppAddressesOptions) {
    this.#files = new PageFiles(options.ui, options.holdsUi);
  }

  readonly serve = async (request: PageRequest): Promise<PageAnswer> => {
    const address = readShellAddress(request.url);
    if (!['GET', 'HEAD'].includes(request.method)) return refusal(405, 'Method not allowed.');
    const answer = address ? await this.#answer(address, request) : notFound;
    return request.method === 'HEAD' ? { ...answer, body: undefined } : answer;
  };

  #answer(address: ShellAddress, request: PageRequest): Promise<PageAnswer> {
    if (address.scheme === 'ot-file') return this.#storedFile(address.host, request);
    return address.scheme === 'ot-sandbox' ? this.#sandbox(sandboxAddress(address)) : this.#page(address);
  }

  async #page({ host, path }: ShellAddress): Promise<PageAnswer> {
    const { ui, data } = this.options;
    const turn = /^\/turn\/(.*)/.exec(path)?.[1];
    const file = turn === undefined ? safePath(ui, path) : turnFile(turn, { ui, data });
    return host === 'app' ? this.#wholeFile(file) : notFound;
  }

  async #sandbox(address: SandboxAddress | undefined): Promise<PageAnswer> {
    const library = join(this.options.ui, 'sandbox');
    if (!address) return notFound;
    if (address.kind === 'lib') return this.#wholeFile(safePath(library, address.file));
    try {
      await this.options.rpc.ready(runtimeWaitMs);
      const html = await this.#madeByAgent(address);
      const body = sandboxDocument(html, await readFile(join(library, 'ot.js'), 'utf8').catch(() => undefined));
      const headers = { ...always, ...sandboxHeaders, 'Cache-Control': 'no-store' };
      return { status: 200, headers: { ...headers, 'Content-Type': 'text/html; charset=utf-8' }, body };
    } catch (error) {
      const isUnknown = ['not_found', 'bad_request'].includes(errorData(error).code);
      return isUnknown ? refusal(404, 'This app is not available.') : refusal(503, 'The runtime is not available.');
    }
  }

  async #madeByAgent(address: Exclude<SandboxAddress, { kind: 'lib' }>): Promise<string> {
    const { rpc } = this.options;
    const { html } =
      address.kind === 'page'
        ? await rpc.call('pages.read', { name: address.name })
        : await rpc.call('blocks.appHtml', { messageId: address.messageId, blockIndex: address.blockIndex });
    return html;
  }

  async #wholeFile(file: string | undefined): Promise<PageAnswer> {
    const body = file && (await this.#files.read(file));
    if (!body) return notFound;
    const type = staticContentType(file);
    const headers = {
      ...always,
      'Content-Type': type,
      'Cache-Control': 'no-cache',
      'Content-Length': String(body.length),
      ...(type.startsWith('text/html') && windowPageHeaders),
      ...(type.startsWith('image/svg+xml') && { 'Content-Security-Policy': picturePolicy }),
    };
    return { status: 200, headers, body };
  }

  /** It may still lie on another PC, which the runtime asks for it. A player shown a refusal would not try again. */
  async #fetched(id: string, path: string) {
    const { rpc } = this.options;
    try {
      await rpc.ready(runtimeWaitMs);
      await rpc.call('files.piece', { id, offset: 0 }, fetchWaitMs);
    } catch {
      return undefined;
    }
    return regularFile(path);
  }

  async #storedFile(id: string, request: PageRequest): Promise<PageAnswer> {
    if (!isFileId(id)) return refusal(400, 'Invalid file reference.');
    const path = storedFilePath(join(this.options.data, 'blobs'), id);
    const stats = (await regularFile(path)) ?? (await this.#fetched(id, path));
    if (!stats) return notFound;
    const type = (await sniffFile(path)) ?? 'application/octet-stream';
    const headers = {
      ...always,
      'Content-Type': type,
      'Cache-Control': 'private, max-age=31536000, immutable',
      'Access-Control-Allow-Origin': appOrigin,
      // A browser's own PDF viewer does not start in a sandbox.
      ...(type !== 'application/pdf' && { 'Content-Security-Policy': filePolicy }),
    };
    return fileAnswer(request, { path, size: stats.size, headers, refusal: 'Range not satisfiable.' });
  }
}

export async function sniffFile(path: string): Promise<string | undefined> {
  const head = await readHead(path, 64).catch(() => undefined);
  return head && attempt(() => sniffMime(head));
}

function refusal(status: number, text: string): PageAnswer {
  return { status, headers: { ...always, 'Content-Type': 'text/plain; charset=utf-8' }, body: text };
}

/** The built page. */
class PageFiles {
  readonly #held?: Promise<ReadonlyMap<string, Buffer>>;

  /**
   * `hold` keeps the files as they are now: another company's window may install an update, which replaces them, while
   * the rest of this company's app goes on as it was started.
   */
  constructor(folder: string, hold = false) {
    if (hold) this.#held = readAll(folder).catch(() => new Map());
  }

  async read(path: string): Promise<Buffer | undefined> {
    const held = (await this.#held)?.get(path);
    return held ?? ((await regularFile(path)) && readFile(path).catch(() => undefined));
  }
}

async function readAll(folder: string): Promise<ReadonlyMap<string, Buffer>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = entries
    .filter((entry) => entry.isFile() && !entry.name.endsWith('.map'))
    .map(({ parentPath, name }) => join(parentPath, name));
  return new Map(await Promise.all(paths.map(async (path) => [path, await readFile(path)] as const)));
}

type SandboxAddress =
  | { kind: 'lib'; file: string }
  | { kind: 'app'; messageId: string; blockIndex: number }
  | { kind: 'page'; name: string };

/** What an address of the sandbox names: a file of its library, a message's mini-app, or a page that an agent made. */
function sandboxAddress({ host, path }: ShellAddress): SandboxAddress | undefined {
  const rest = path.replace(/^\/+/, '');
  if (host === 'lib') return /^[a-z0-9_-]+\.js$/.test(rest) ? { kind: 'lib', file: rest } : undefined;
  if (host === 'app') {
    const [, messageId, index] = /^\/([a-z]{2,4}_[a-z0-9]{8,40})\/(\d{1,4})\/?$/.exec(path) ?? [];
    return messageId ? { kind: 'app', messageId, blockIndex: Number(index) } : undefined;
  }
  const name = host === 'page' && attempt(() => decodeURIComponent(rest));
  return name && !/[/\\\0]/.test(name) ? { kind: 'page', name } : undefined;
}
