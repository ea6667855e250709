import { setTimeout as sleep } from 'node:timers/promises';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText, throwUnavailable } from '../../../common/errors.ts';
import { asNumber, asObject, asObjects, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type {
  AgentBrowserFrame,
  AgentBrowserState,
  BrowserHolder,
  HeldView,
} from '../../../common/records/live-view.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { callPc } from '../../pane/shares/pane-calls.ts';
import { otherPcOfAgent } from '../../pane/shares/pane-entry.ts';
import type { Services } from '../../services.ts';

const waitMs = 20_000;
const answerMs = 30_000;
const retryMs = 5000;

/** The browsers of agents on other PCs, while somebody here watches: their pictures and states come as events here too. */
export class FarBrowsers {
  readonly #watched = new Map<string, { watchers: number; end: AbortController }>();

  constructor(private readonly services: Services) {}

  /** Until the returned function is called. */
  watch(agentId: string): () => void {
    const watch = this.#watched.get(agentId) ?? { watchers: 0, end: new AbortController() };
    if (watch.watchers++ === 0) {
      this.#watched.set(agentId, watch);
      void this.#follow(agentId, watch.end.signal);
    }
    let stays = true;
    return () => {
      if (!stays) return;
      stays = false;
      if (--watch.watchers > 0) return;
      watch.end.abort();
      this.#watched.delete(agentId);
    };
  }

  async #follow(agentId: string, signal: AbortSignal): Promise<void> {
    const { bus, clock } = this.services;
    let after: HeldView = {};
    while (!signal.aborted) {
      try {
        const { state, frame } = await this.#next(agentId, after, signal);
        if (signal.aborted) return;
        if (state.at !== after.state) bus.emit('browser.view', state);
        if (frame) bus.emit('browser.frame', { ...frame, ...(state.takeover && { held: true }) });
        after = { state: state.at, frame: frame?.at ?? after.frame };
      } catch (error) {
        if (signal.aborted) return;
        const closed = { agentId, open: false, tabs: [], live: false, at: clock.now() };
        if (after.state !== undefined) bus.emit('browser.view', { ...closed, error: errorText(error) });
        after = {};
        await sleep(retryMs, undefined, { signal, ref: false }).catch(() => {});
      }
    }
  }

  async #next(agentId: string, after: HeldView, signal: AbortSignal) {
    const pc = otherPcOfAgent(this.services, agentId) ?? '';
    const ask = (method: string, params: object) =>
      callPc(this.services, pc, method, { agentId, ...params }, { signal, timeoutMs: answerMs });
    const request = { after, maxBytes: mebibyte, waitMs };
    const view = asObject(await ask('browser.pull', request));
    const [state, frame, parts = 1] = [
      stateIn(view.state, agentId),
      frameIn(view.frame, agentId),
      asNumber(view.parts),
    ];
    const data = [frame?.data];
    for (let index = 1; frame && index < parts; index++) {
      const part = asObject(await ask('browser.pullPart', { at: frame.at, index }));
      data.push(asText(part.data));
    }
    return { state, frame: frame && { ...frame, data: data.join('') } };
  }
}

function stateIn(sent: unknown, agentId: string): AgentBrowserState {
  const { open, tabs, tab, live, shown, error, takeover, at } = asObject(sent);
  const stamp = asNumber(at) ?? throwUnavailable('The other PC sent no picture of the browser.');
  return dropUndefined<AgentBrowserState>({
    agentId,
    open: open === true,
    tabs: asObjects(tabs).map((one) => ({
      tab: asText(one.tab),
      url: asText(one.url),
      title: asText(one.title),
      active: one.active === true,
    })),
    tab: asText(tab) || undefined,
    live: live === true,
    shown: shown === true || undefined,
    error: asText(error) || undefined,
    takeover: isPlainObject(takeover)
      ? dropUndefined({
          since: asNumber(takeover.since) ?? 0,
          waiting: takeover.waiting === true,
          by: isPlainObject(takeover.by) ? holderIn(takeover.by) : undefined,
        })
      : undefined,
    at: stamp,
  });
}

function holderIn({ person, name, device, window, site }: JsonObject): BrowserHolder {
  return dropUndefined<BrowserHolder>({
    person: asText(person),
    name: asText(name),
    device: asText(device) || undefined,
    window: asText(window) || undefined,
    site: asText(site) || undefined,
  });
}

function frameIn(sent: unknown, agentId: string): AgentBrowserFrame | undefined {
  if (!isPlainObject(sent)) return undefined;
  const { tab, data, width, height, at, site, held } = sent;
  return dropUndefined<AgentBrowserFrame>({
    agentId,
    tab: asText(tab),
    data: asText(data),
    width: asNumber(width) ?? 0,
    height: asNumber(height) ?? 0,
    at: asNumber(at) ?? 0,
    site: asText(site) || undefined,
    held: held === true || undefined,
  });
}
