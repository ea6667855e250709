import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { AskedDocument } from '../web-tabs.ts';
import type { BrowserPipe } from './browser-pipe.ts';

type MayLoad = (document: AskedDocument) => boolean;

const documents = [{ urlPattern: '*', resourceType: 'Document', requestStage: 'Request' }];

/**
 * Asks before a tab loads a document. A tab's own tools would tell too late of the first one that a new tab loads, so the
 * browser itself is asked; and only while somebody wants it, since every tab then waits for this process.
 */
export class DocumentHold {
  #mayLoad?: MayLoad;
  #session?: Promise<string>;
  /** Tabs that have shown nothing yet, and whether they have begun to load their first page. */
  readonly #blank = new Map<string, { loads: boolean }>();

  constructor(private readonly browser: Pick<BrowserPipe, 'call' | 'on'>) {}

  async ask(mayLoad: MayLoad | undefined): Promise<void> {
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
    on('Fetch.requestPaused', (paused) => {
      // The tab may be gone by now.
      this.#answer(session, paused).catch(() => {});
    });
    on('Target.targetDestroyed', ({ targetId }) => void this.#blank.delete(asText(targetId)));
    // Without it, the browser does not know a new tab before its first document is there.
    await this.browser.call('Target.setDiscoverTargets', { discover: true }, session);
    on('Target.targetCreated', ({ targetInfo }) => {
      const { type, targetId } = asObject(targetInfo);
      if (type === 'page') this.#blank.set(asText(targetId), { loads: false });
    });
    return session;
  }

  async #answer(
    session: string,
    { requestId, frameId, request, redirectedRequestId: redirected }: JsonObject,
  ): Promise<void> {
    const frame = asText(frameId);
    const { targetInfo } = await this.browser
      .call('Target.getTargetInfo', { targetId: frame }, session)
      .catch((): JsonObject => ({}));
    const { type, openerId } = asObject(targetInfo);
    // A frame within a page loads what it likes.
    const isHeld = type === 'page' && this.#mayLoad?.(documentOf(frame, openerId, request)) === false;
    const blank = this.#blank.get(frame);
    if (blank?.loads && redirected === undefined) this.#blank.delete(frame);
    if (!isHeld) {
      if (blank) blank.loads = true;
      await this.browser.call('Fetch.continueRequest', { requestId }, session);
      return;
    }
    // Any other reason would put an error page in the place of what stands there.
    await this.browser.call('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, session);
    if (this.#blank.has(frame)) await this.browser.call('Target.closeTarget', { targetId: frame }, session);
  }
}

function documentOf(frame: string, openerId: unknown, request: unknown): AskedDocument {
  const opener = asText(openerId);
  return { frame, url: asText(asObject(request).url), ...(opener && { opener }) };
}
