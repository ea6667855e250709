import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../../common/errors.ts';
import type { HeldView } from '../../../common/records/live-view.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { callPc } from '../../pane/shares/pane-calls.ts';
import { otherPcOfAgent } from '../../pane/shares/pane-entry.ts';
import type { Services } from '../../services.ts';
import { viewAnswers } from './view-answers.ts';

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
    const { state, frame, parts = 1 } = viewAnswers['browser.pull'](await ask('browser.pull', request));
    const data = [frame?.data];
    for (let index = 1; frame && index < parts; index++) {
      data.push(viewAnswers['browser.pullPart'](await ask('browser.pullPart', { at: frame.at, index })).data);
    }
    // Of another agent, that PC says nothing here.
    return { state: { ...state, agentId }, frame: frame && { ...frame, agentId, data: data.join('') } };
  }
}
