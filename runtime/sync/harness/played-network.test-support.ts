import type { SyncUnit } from '../../../common/records/sync-unit.ts';
import { Cut, PlayedLink } from './played-link.test-support.ts';
import type { PlayedPc } from './played-pc.test-support.ts';

const expected = /have to be exchanged|have changed|has yet to be placed|numbers differ yet/;
const mostCalls = 2000;

/** The links between the PCs that are played, and what waits in them. */
export class PlayedNetwork {
  readonly #links = new Map<PlayedPc, Map<PlayedPc, PlayedLink>>();

  constructor(readonly pcs: readonly PlayedPc[]) {
    for (const pc of pcs) this.join(pc);
  }

  /** After each start of the PC: nobody is linked with it yet. */
  join(pc: PlayedPc): void {
    const own = new Map<PlayedPc, PlayedLink>();
    this.#links.set(pc, own);
    for (const links of this.#links.values()) links.delete(pc);
    pc.records.onVersion = (unit: SyncUnit, from) => {
      for (const [to, link] of own) if (to.name !== from?.id) link.pending.add(unit);
    };
    pc.records.onRenumbered = () => own.clear();
  }

  linksOf(pc: PlayedPc): ReadonlyMap<PlayedPc, PlayedLink> {
    return this.#links.get(pc) ?? new Map();
  }

  link(pc: PlayedPc, to: PlayedPc): PlayedLink {
    pc.know(to, this.pcs.indexOf(to) + 1);
    to.know(pc, this.pcs.indexOf(pc) + 1);
    const link = new PlayedLink(pc, to);
    this.#links.get(pc)?.set(to, link);
    return link;
  }

  /** Why the call failed, if it did. A link ends with that, and with a renumbering, but for the one over which it came. */
  async carry(pc: PlayedPc, link: PlayedLink, step: () => Promise<unknown>): Promise<string> {
    const links = this.#links.get(pc);
    try {
      await step();
      if (!links?.has(link.to)) links?.set(link.to, link);
      return '';
    } catch (error) {
      links?.delete(link.to);
      const { message } = error as Error;
      if (error instanceof Cut || expected.test(message)) return ` – ${message}`;
      throw error;
    }
  }

  /** Until both sides have all that the other had. */
  async meet(...pair: [PlayedPc, PlayedPc]): Promise<void> {
    for (const [pc, to] of [pair, pair.toReversed()] as [PlayedPc, PlayedPc][]) {
      const link = this.link(pc, to);
      for (let calls = 0; this.linksOf(pc).get(to) === link && !link.isSteady; calls++) {
        await this.carry(pc, link, () => link.step('arrives'));
        if (calls > mostCalls) throw new Error('a link-up without end');
      }
    }
    await this.flush();
  }

  /** Until nothing waits any more. */
  async flush(): Promise<void> {
    for (let times = 0; times < 40; times++) {
      for (const pc of this.pcs) pc.records.settle();
      const busy = this.pcs.flatMap((pc) =>
        [...this.linksOf(pc).values()].flatMap((link) => (link.isSteady && link.pending.size > 0 ? { pc, link } : [])),
      );
      if (busy.length === 0) return;
      for (const { pc, link } of busy) await this.carry(pc, link, () => link.flush());
    }
    throw new Error('pushes without end');
  }
}
