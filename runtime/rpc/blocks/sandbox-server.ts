import { stat } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { appBlockHtml } from '../../../common/blocks/message/message-blocks.ts';
import { sandboxDocument } from '../../../common/blocks/sandbox-document.ts';
import { sandboxHeaders } from '../../../common/content-policy.ts';
import { isId } from '../../../common/ids.ts';
import { readFile } from '../../../machine/files/open-file.ts';
import { HttpError, securityHeaders } from '../../net/incoming/answers.ts';
import type { StaticUi } from '../../server/http/static/static-ui.ts';
import type { Services } from '../../services.ts';
import { sandboxSignerOf } from './sandbox-signer.ts';

/** Serves a mini-app's signed address as a sandboxed page. A refusal is thrown as an `HttpError`. */
export class SandboxServer {
  #library?: { modifiedAt: number; source: string };

  constructor(
    private readonly services: Services,
    private readonly ui: StaticUi,
  ) {}

  async serve(response: ServerResponse, url: URL, headOnly: boolean): Promise<void> {
    const page = sandboxDocument(this.#appAt(url), await this.helperSource());
    response.writeHead(200, {
      ...securityHeaders,
      'Content-Type': 'text/html; charset=utf-8',
      ...sandboxHeaders,
      'Cache-Control': 'no-store',
      'Content-Length': Buffer.byteLength(page),
    });
    response.end(headOnly ? undefined : page);
  }

  /** The sandbox library, read again when its file has changed. */
  async helperSource(): Promise<string | undefined> {
    const path = this.ui.sandboxHelperPath;
    try {
      const modifiedAt = (await stat(path)).mtimeMs;
      if (this.#library?.modifiedAt !== modifiedAt)
        this.#library = { modifiedAt, source: await readFile(path, 'utf8') };
      return this.#library.source;
    } catch {
      this.services.log.warn('sandbox helper ot.js missing; app blocks run without it', { path });
      return undefined;
    }
  }

  #appAt({ searchParams }: URL): string {
    const part = (name: string) => searchParams.get(name) ?? '';
    const [m, i] = [part('m'), part('i')];
    if (!isId(m, 'msg') || !/^\d{1,4}$/.test(i)) throw new HttpError(400, 'bad_request', 'Invalid app reference.');
    if (!sandboxSignerOf(this.services).verify(m, i, part('e'), part('t'))) {
      throw new HttpError(403, 'forbidden', 'This app link is invalid or has expired.');
    }
    const html = appBlockHtml(this.services.chats.message(m)?.body ?? '', Number(i));
    if (html === undefined) throw new HttpError(404, 'not_found', 'This app is not available.');
    return html;
  }
}
