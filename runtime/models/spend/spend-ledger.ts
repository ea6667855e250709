import { dropUndefined, eachField } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { type SpendEntry, type Spent, spendKinds } from '../../../common/records/spend-entry.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Database } from '../../storage/database.ts';
import type { OnThisPc } from '../../storage/on-this-pc.ts';

const maxAmount = 1_000_000_000;
const maxRefLength = 300;
const listedAtOnce = 1000;

interface SpendFilter {
  agentId?: string;
  since?: number;
  limit?: number;
  skip?: number;
}

/** One look into the index for each, where a DISTINCT would read the bookings of years. */
const spenders = `spenders (who) AS (SELECT min(agent_id) FROM spend
  UNION ALL SELECT (SELECT min(agent_id) FROM spend WHERE agent_id > who) FROM spenders WHERE who NOT NULL)`;

/** Books what agents cost or spend on this PC. Entries are only ever added. */
export class SpendLedger {
  constructor(
    private readonly db: Database,
    private readonly clock: Clock,
  ) {}

  /** An amount of 0 is not stored. */
  record({ agentId, amount, currency, kind, ref }: Omit<SpendEntry, 'id' | 'createdAt'>): SpendEntry | undefined {
    if (!agentId) throwBadRequest('A spend entry needs an agent.');
    if (!(amount >= 0 && amount <= maxAmount)) throwBadRequest('A spend entry needs a non-negative amount.');
    if (!/^[A-Za-z]{3}$/.test(currency)) throwBadRequest('A spend entry needs an ISO currency code.');
    if (!spendKinds.includes(kind)) throwBadRequest('Unknown spend kind.');
    if (amount === 0) return undefined;

    const createdAt = this.clock.now();
    const entry = eachField<SpendEntry>({
      id: newId('spd', createdAt),
      agentId,
      amount,
      currency: currency.toUpperCase(),
      kind,
      ref: ref ? firstChars(ref, maxRefLength) : undefined,
      createdAt,
    });
    this.db.run(
      `INSERT INTO spend (id, agent_id, amount, currency, kind, ref, created_at)
       VALUES (:id, :agentId, :amount, :currency, :kind, :ref, :createdAt)`,
      { ...entry, ref: entry.ref ?? null },
    );
    return entry;
  }

  /** What an agent's run has cost, as far as it was booked. */
  booked(agentId: string, runId: string): number {
    const sql = `SELECT SUM(amount) AS sum FROM spend WHERE agent_id = ? AND ref = ? AND kind = 'tokens' AND currency = 'USD'`;
    return Number(this.db.get(sql, [agentId, runId])?.sum ?? 0);
  }

  /** From `since` until before `until`, for one agent or all of them. */
  totals({ agentId, since, until }: { agentId?: string; since: number; until: number }): OnThisPc<Spent> {
    const within = { agentId: agentId ?? null, since, until };
    const sums = this.db.all<Spent['sums'][number]>(
      `WITH RECURSIVE ${spenders}
       SELECT currency, SUM(amount) AS amount FROM spend
       WHERE agent_id IN (${agentId === undefined ? 'SELECT who FROM spenders' : ':agentId'})
         AND created_at >= :since AND created_at < :until
       GROUP BY currency ORDER BY currency`,
      within,
    );
    const unpriced = this.db.get(
      `SELECT count(*) AS n FROM agents a
       JOIN runs r ON r.agent_id = a.id AND r.started_at >= :since AND r.started_at < :until
       WHERE a.id = coalesce(:agentId, a.id) AND r.cost_basis = 'unpriced'`,
      within,
    );
    return { onThisPc: { sums, unpriced: Number(unpriced?.n ?? 0) } };
  }

  /** Newest first. */
  list({ agentId, since = 0, limit = listedAtOnce, skip = 0 }: SpendFilter = {}): SpendEntry[] {
    const rows = this.db.all<Omit<SpendEntry, 'ref'> & { ref: string | null }>(
      `SELECT id, agent_id AS agentId, amount, currency, kind, ref, created_at AS createdAt FROM spend
       WHERE ${agentId === undefined ? '' : 'agent_id = ? AND'} created_at >= ?
       ORDER BY created_at DESC, id DESC LIMIT +? OFFSET +?`,
      [...(agentId === undefined ? [] : [agentId]), since, limit, skip],
    );
    return rows.map((row) => dropUndefined({ ...row, ref: row.ref ?? undefined }));
  }
}
