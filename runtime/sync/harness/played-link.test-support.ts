import type { SyncUnit, VersionVector } from '../../../common/records/sync-unit.ts';
import { newlyListed } from '../links/link-up.ts';
import { PendingUnits } from '../links/pending-units.ts';
import type { PlayedPc } from './played-pc.test-support.ts';

/** What becomes of a call: it may be lost before it took effect, or its answer may. */
export type Fate = 'arrives' | 'is lost' | 'loses its answer';
type Call = (fate: Fate) => Promise<void>;

export class Cut extends Error {}

const pageSize = 4;

async function call<Answer>(fate: Fate, ask: () => Answer | Promise<Answer>): Promise<Answer> {
  if (fate === 'is lost') throw new Cut('lost');
  const answer = structuredClone(await ask());
  if (fate === 'loses its answer') throw new Cut('answer lost');
  return answer;
}

/** One direction between two PCs, by the shortest code that keeps the rules of the real links. */
export class PlayedLink {
  isSteady = false;
  readonly pending = new PendingUnits();
  readonly #sent = new Map<string, string>();
  #theirs: VersionVector = {};
  readonly #steps: Generator<Call>;

  constructor(
    private readonly from: PlayedPc,
    readonly to: PlayedPc,
  ) {
    this.#steps = this.#linkUp();
  }

  /** The next call of the link-up. Says whether there was one. */
  async step(fate: Fate): Promise<boolean> {
    const next = this.#steps.next();
    if (!next.done) await next.value(fate);
    return !next.done;
  }

  /** Sends what waits, once the link is steady: it may name what the other does not have yet. */
  async flush(fate: Fate = 'arrives'): Promise<void> {
    const { records } = this.from;
    records.settle();
    const units = this.pending.of(records.kinds.map(({ name }) => name));
    this.pending.clear();
    await this.#post(fate, units, records.vector());
  }

  *#linkUp(): Generator<Call> {
    const { from, to } = this;
    const { records } = from;
    let claim: VersionVector = {};
    yield async (fate) => {
      await records.stampRecords();
      const ask = (ours: unknown) =>
        call(fate, async () => {
          const answer = await to.numbers.answer(structuredClone(ours) as Parameters<typeof to.numbers.answer>[0]);
          to.records.agree(to.peer(from));
          return answer.ours;
        });
      await from.numbers.exchange(ask);
      records.agree(from.peer(to));
      this.pending.clear();
      await records.stamped();
      claim = records.vector();
    };
    yield async (fate) => {
      const [own, told] = [records.vector(), structuredClone(records.lastOf(from.peer(to)))];
      records.toDisk();
      let answer: typeof told | undefined;
      this.#theirs = await call(fate, async () => {
        const there = to.records;
        await there.stamped();
        there.refuseOtherNumbers(to.peer(from));
        await there.stampRecords();
        there.countOn(own, told.lately, told.heard);
        there.follow(to.peer(from), told.starts);
        there.seen.raise(to.peer(from).device, own);
        there.toDisk();
        answer = structuredClone(there.lastOf(to.peer(from)));
        return there.vector();
      });
      records.countOn(this.#theirs, answer?.lately, answer?.heard);
      records.follow(from.peer(to), answer?.starts);
      records.seen.raise(from.peer(to).device, this.#theirs);
    };
    for (const { name } of records.kinds) {
      for (let after: SyncUnit | undefined; ; ) {
        records.settle();
        const page = records.units.lacking(name, this.#theirs, after, pageSize);
        after = page.at(-1);
        if (!after) break;
        const units = [...newlyListed(this.pending), ...page].filter((unit) => {
          this.pending.holds(unit);
          return this.#sent.get(`${unit.kind}/${unit.key}`) !== unit.v;
        });
        if (units.length > 0) yield (fate) => this.#post(fate, units);
      }
    }
    yield async (fate) => {
      await this.#post(fate, [], claim);
      this.isSteady = true;
      this.#sent.clear();
    };
  }

  async #post(fate: Fate, units: SyncUnit[], claim?: VersionVector): Promise<void> {
    const { from, to } = this;
    const wires = (await Promise.all(units.map((unit) => from.records.wireOf(unit)))).filter(Boolean);
    from.records.toDisk();
    const params = structuredClone({
      units: wires,
      starts: from.records.stamps.pcStarts.starts,
      ...(claim && { seen: claim }),
    });
    const { seen } = await call(fate, () => to.records.apply(params, to.peer(from)));
    from.records.countOn(seen);
    from.records.seen.raise(from.peer(to).device, seen);
    for (const [source, c] of Object.entries(seen)) this.#theirs[source] = Math.max(this.#theirs[source] ?? 0, c);
    if (!this.isSteady) for (const { kind, key, v } of units) this.#sent.set(`${kind}/${key}`, v);
  }
}
