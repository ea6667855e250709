import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { AskedDocument } from '../web-tabs.ts';
import type { BrowserPipe } from './browser-pipe.ts';

type MayLoad = (document: AskedDocument) => boolean;

interface Page {
  opener?: string;
  /** Another page opened it, and it has shown nothing so far. */
  blank?: 'new' | 'loads';
}

const documents = [{ urlPattern: '*', resourceType: 'Document', requestStage: 'Request' }];

/**
 * Asks before a tab loads a document. A tab's own tools would tell too late of the first one that a new tab loads, so the
 * browser itself is asked; and only while somebody wants it, since every tab then waits for this process.
 */
export class DocumentHold {
  readonly #pages = new Map<string, Page>();
  #mayLoad?: MayLoad;
  #session?: Promise<string>;

  constructor(private readonly browser: Pick<BrowserPipe, 'call' | 'on'>) {}

  async set(mayLoad: MayLoad | undefined): Promise<void> {
    this.#mayLoad = mayLoad;
    if (!mayLoad && !this.#session) return;
    this.#session ??= this.#begin().catch((error: unknown) => {
      this.#session = undefined;
      throw error;
    });
    const session = await this.#session;
    // Whoever asked last is right.
    await (this.#mayLoad
      ? this.browser.call('Fetch.enable', { patterns: documents }, session)
      : this.browser.call('Fetch.disable', {}, session));
  }

  async #begin(): Promise<string> {
    const session = asText((await this.browser.call('Target.attachToBrowserTarget')).sessionId);
    const on = (event: string, listener: (params: JsonObject) => void) =>
      this.browser.on(event, (params, from) => {
        if (from === session) listener(params);
      });
    let areOld = true;
    on('Target.targetCreated', ({ targetInfo }) => {
      const { type, targetId, openerId } = asObject(targetInfo);
      if (type !== 'page') return;
      const opener = asText(openerId);
      this.#pages.set(asText(targetId), opener ? { opener, ...(!areOld && { blank: 'new' }) } : {});
    });
    on('Target.targetDestroyed', ({ targetId }) => void this.#pages.delete(asText(targetId)));
    on('Fetch.requestPaused', (paused) => this.#judge(session, paused));
    // Without it, the browser does not know a new tab before its first document is there.
    await this.browser.call('Target.setDiscoverTargets', { discover: true }, session);
    areOld = false;
    return session;
  }

  #judge(session: string, { requestId, frameId, request, redirectedRequestId: redirected }: JsonObject): void {
    // The tab may be gone by now.
    const tell = (method: string, params: JsonObject) =>
      void this.browser.call(method, params, session).catch(() => {});
    const frame = asText(frameId);
    const page = this.#pages.get(frame);
    const document = { frame, opener: page?.opener, url: asText(asObject(request).url) };
    if (page?.blank === 'loads' && redirected === undefined) page.blank = undefined;
    if (this.#mayLoad?.(page ? document : { ...document, isInner: true }) !== false) {
      if (page?.blank) page.blank = 'loads';
      tell('Fetch.continueRequest', { requestId });
      return;
    }
    // Any other reason would put an error page in the place of what stands there.
    tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    if (page?.blank) tell('Target.closeTarget', { targetId: frame });
  }
}
