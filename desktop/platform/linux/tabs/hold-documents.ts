import { asObject, asText } from '../../../../common/json.ts';
import type { BrowserPipe } from '../../chromium/browser-pipe.ts';
import type { AskedDocument } from '../../web-tabs.ts';

/** While it has a judge, each document of a page's top frame waits for their word. */
export class DocumentHold {
  /** Pages that another one has opened and that have loaded nothing yet stay only if they may load. */
  readonly #pages = new Map<string, { opener?: string; isNew: boolean }>();
  #mayLoad?: (document: AskedDocument) => boolean;

  constructor(private readonly pipe: BrowserPipe) {
    pipe.on('Target.targetCreated', ({ targetInfo }) => {
      const { type, targetId, openerId } = asObject(targetInfo);
      const opener = asText(openerId) || undefined;
      if (type === 'page') this.#pages.set(asText(targetId), { opener, isNew: opener !== undefined });
    });
    pipe.on('Target.targetDestroyed', ({ targetId }) => void this.#pages.delete(asText(targetId)));
    pipe.on('Fetch.requestPaused', ({ requestId, request, frameId }, session) => {
      if (!session) this.#judge(asText(requestId), asText(frameId), asText(asObject(request).url));
    });
  }

  async set(mayLoad?: (document: AskedDocument) => boolean): Promise<void> {
    this.#mayLoad = mayLoad;
    const patterns = [{ urlPattern: '*', resourceType: 'Document' }];
    await this.pipe.call(mayLoad ? 'Fetch.enable' : 'Fetch.disable', mayLoad && { patterns });
  }

  #judge(requestId: string, frame: string, url: string): void {
    const { pipe } = this;
    const page = this.#pages.get(frame);
    if (page && this.#mayLoad?.({ frame, opener: page.opener, url }) === false) {
      pipe.call('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' }).catch(() => {});
      if (page.isNew) pipe.call('Target.closeTarget', { targetId: frame }).catch(() => {});
      return;
    }
    if (page) page.isNew = false;
    pipe.call('Fetch.continueRequest', { requestId }).catch(() => {});
  }
}
