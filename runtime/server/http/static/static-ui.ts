import type { Stats } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { join, posix, relative, resolve, sep } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { appPageHeaders, pairPageHeaders, sandboxHeaders } from '../../../../common/content-policy.ts';
import { SharedWork } from '../../../../common/shared-work.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { createReadStream, readFile } from '../../../../machine/files/open-file.ts';
import { regularFile } from '../../../../machine/files/regular-file.ts';
import { safePath } from '../../../../machine/files/safe-path.ts';
import { staticContentType } from '../../../../machine/files/static-content-type.ts';
import { turnFile } from '../../../../machine/files/turn-file.ts';
import { HttpError, requireMethod, securityHeaders, sendJson } from '../../../net/incoming/answers.ts';
import { sendFileBytes } from '../send-file.ts';

/** Paths that are never one of the app's own routes. */
const noAppRoute = /^\/(api|rpc|ws|mcp|files|peer|sandbox|\.well-known|chunks|icons)(\/|$)|\.[^/]*$/;
const turnPrefix = '/turn/';
/** Browsers ask for it unbidden when a page's own icon did not arrive. */
const unbiddenIcon = '/favicon.ico';

/** The app's pages in one folder: served to browsers, and listed and handed out for a phone's offline copy. */
export class StaticUi {
  readonly root: string;
  /** The library that runs inside every mini-app. */
  readonly sandboxHelperPath: string;
  readonly #hashes = new Map<string, { stamp: string; hash: string }>();
  readonly #lists = new SharedWork<Record<string, string>>();

  constructor(
    root: string,
    private readonly dataDir?: string,
  ) {
    this.root = resolve(root);
    this.sandboxHelperPath = join(this.root, 'sandbox', 'ot.js');
  }

  /** `path` as the request sent it. A refusal is thrown. */
  async serve(request: IncomingMessage, response: ServerResponse, path: string): Promise<void> {
    requireMethod(request.method, ['GET', 'HEAD']);
    if (path === '/ui-hashes.json') return sendJson(response, 200, { files: await this.list().catch(refuseChanging) });
    for (const file of this.#filesFor(path)) {
      const stats = await regularFile(file);
      if (!stats) continue;
      const headers = staticHeaders(relative(this.root, file).replaceAll(sep, '/'), stats);
      if (request.headers['if-none-match'] === headers.ETag) {
        response.writeHead(304, headers).end();
        return;
      }
      response.writeHead(200, { ...headers, 'Content-Length': stats.size });
      return sendFileBytes(response, file, 0, stats.size - 1);
    }
    throw new HttpError(404, 'not_found', 'Not found.');
  }

  /**
   * The SHA-256 of every file by its relative path. Only a file that changed is read again. Any web page may ask for it, and a
   * crowd of such questions would keep the disk from all other work.
   */
  list(): Promise<Record<string, string>> {
    return this.#lists.run('', () => this.#list(''));
  }

  async #list(folder: string): Promise<Record<string, string>> {
    const files: Record<string, string> = {};
    for (const entry of await readdir(join(this.root, folder), { withFileTypes: true })) {
      if (entry.name.startsWith('.')) continue;
      const name = posix.join(folder, entry.name);
      if (entry.isDirectory()) Object.assign(files, await this.#list(name));
      else if (entry.isFile()) files[name] = await this.#hashOf(name);
    }
    return files;
  }

  async piece(name: string, offset: number): Promise<{ data: string; size: number } | undefined> {
    const file = safePath(this.root, name.replaceAll('%', '%25'), '');
    const stats = file && (await regularFile(file));
    if (!stats) return undefined;
    const bytes = await buffer(createReadStream(file, { start: offset, end: offset + mebibyte - 1 }));
    return { data: bytes.toString('base64'), size: stats.size };
  }

  /** The library that mini-apps run with. */
  sandboxHelper(): Promise<string | undefined> {
    return readFile(this.sandboxHelperPath, 'utf8').catch(() => undefined);
  }

  /** The files that could answer a path, best first. */
  #filesFor(path: string): string[] {
    if (path === unbiddenIcon) return [join(this.root, 'icon.png')];
    if (/^\/pair\/?$/.test(path)) return [join(this.root, 'pair', 'index.html')];
    const isTurnFile = path.startsWith(turnPrefix);
    const file = isTurnFile
      ? turnFile(path.slice(turnPrefix.length), { ui: this.root, data: this.dataDir })
      : safePath(this.root, path);
    if (!file) return [];
    return isTurnFile || noAppRoute.test(path) ? [file] : [file, join(this.root, 'index.html')];
  }

  async #hashOf(name: string): Promise<string> {
    const file = join(this.root, name);
    const { size, mtimeMs } = await stat(file);
    const stamp = `${size}-${mtimeMs}`;
    const known = this.#hashes.get(name);
    const hash = known?.stamp === stamp ? known.hash : sha256Hex(await readFile(file));
    this.#hashes.set(name, { stamp, hash });
    return hash;
  }
}

function refuseChanging(): never {
  throw new HttpError(503, 'unavailable', 'The UI folder is changing; ask again.');
}

/** The build names these by their content, so a name never gets other bytes. */
const neverChanges = /^chunks\/|-[A-Z\d]{8}\.[a-z\d]+$/;

/** `name` is the path below the pages folder, with forward slashes. */
function staticHeaders(name: string, { size, mtime, mtimeMs }: Stats): OutgoingHttpHeaders {
  const type = staticContentType(name);
  const ownPolicy = name.startsWith('pair/') ? pairPageHeaders : appPageHeaders;
  const policy = /^sandbox\//i.test(name) ? sandboxHeaders : ownPolicy;
  return {
    ...securityHeaders,
    'Content-Type': type,
    'Cache-Control': neverChanges.test(name) ? 'public, max-age=31536000, immutable' : 'no-cache',
    ETag: `W/"${size.toString(16)}-${Math.floor(mtimeMs).toString(16)}"`,
    'Last-Modified': mtime.toUTCString(),
    ...(type.startsWith('text/html') && policy),
    ...(name === 'sw.js' && { 'Service-Worker-Allowed': '/' }),
  };
}
