import { attempt } from '../../../common/attempt.ts';
import { eachField, numberOrUndefined, orNull, type Row, textOrUndefined } from '../../../common/columns.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { Database } from '../database.ts';
import { KvStore } from '../kv-store.ts';

/** Which of an engine's own sessions an agent's thread goes on in. */
export interface EngineSession {
  agentId: string;
  /** The thread. */
  conversationId: string;
  engine: string;
  accountId?: string;
  ref: string;
  generation: number;
  cursorSeq: number;
  contextTokens?: number;
  contextWindow?: number;
  /** The catalog's id. */
  model?: string;
  promptKey?: string;
  mode?: string;
  updatedAt: number;
  /** The running sum that the engine reported for the session `ref`. */
  costTotal?: { ref: string; usd: number };
}

/** A session that was replaced or removed, and that the sweeper is to delete at the engine. */
export type Superseded = Pick<EngineSession, 'agentId' | 'conversationId' | 'engine' | 'ref' | 'accountId'> & {
  at: number;
  attempts?: number;
  /** It holds what was to be forgotten, and goes at once. */
  forgotten?: boolean;
};

export const supersededSessions = 'superseded-sessions';

type Listener = () => void;

const listeners = new WeakMap<Database, Set<Listener>>();
const byKey = 'agent_id = ? AND conversation_id = ? AND engine = ?';

/** The listener hears of each save that changes a session's ref, and of each agent whose sessions are forgotten. */
export function onSessionChange(db: Database, listener: Listener): () => void {
  const set = listeners.get(db) ?? new Set();
  listeners.set(db, set.add(listener));
  return () => void set.delete(listener);
}

export class EngineSessionStore {
  constructor(private readonly db: Database) {}

  get(agentId: string, thread: string, engine: string): EngineSession | undefined {
    return this.#sessions(byKey, [agentId, thread, engine])[0];
  }

  newest(agentId: string, thread: string): EngineSession | undefined {
    return this.ofThread(agentId, thread)[0];
  }

  ofThread(agentId: string, thread: string): EngineSession[] {
    return this.#sessions('agent_id = ? AND conversation_id = ?', [agentId, thread]);
  }

  ofAgent(agentId: string): EngineSession[] {
    return this.#sessions('agent_id = ?', [agentId]);
  }

  holds(engine: string, ref: string): boolean {
    return this.#sessions('engine = ? AND session_ref = ?', [engine, ref]).length > 0;
  }

  reportedWindow(engine: string, model: string): number | undefined {
    return this.#sessions('engine = ? AND model = ? AND context_window NOT NULL', [engine, model])[0]?.contextWindow;
  }

  save(session: Omit<EngineSession, 'costTotal'>): void {
    const { agentId, conversationId, engine, ref, generation, cursorSeq, updatedAt, ...rest } = session;
    const { accountId, contextTokens, contextWindow, model, promptKey, mode, ...others } = rest;
    others satisfies NothingElse;
    const stored = this.get(agentId, conversationId, engine);
    const window = contextWindow ?? (stored?.model === model ? stored?.contextWindow : undefined);
    const optional = [accountId, contextTokens, window, model, promptKey, mode];
    const columns =
      'session_ref generation cursor_seq updated_at account_id context_tokens context_window model prompt_key mode'.split(
        ' ',
      );
    this.db.tx(() => {
      if (stored && stored.ref !== ref) this.supersede(stored, updatedAt);
      this.db.run(
        `INSERT INTO engine_sessions (agent_id, conversation_id, engine, ${columns}) VALUES (?, ?, ?, ${columns.map(() => '?')})
         ON CONFLICT DO UPDATE SET ${columns.map((name) => `${name} = excluded.${name}`)}`,
        [
          agentId,
          conversationId,
          engine,
          ref,
          generation,
          cursorSeq,
          updatedAt,
          ...optional.map((value) => orNull(value)),
        ],
      );
    });
    if (stored?.ref !== ref) this.#tellListeners();
  }

  supersede({ agentId, conversationId, engine, ref, accountId }: EngineSession, at: number): void {
    const value: Superseded = { agentId, conversationId, engine, ref, at, accountId };
    attempt(() => new KvStore(this.db).set(supersededSessions, `${engine}:${accountId ?? ''}:${ref}`, value, at));
  }

  setCostTotal(agentId: string, thread: string, engine: string, { usd, ref }: { usd: number; ref: string }): void {
    const sql = `UPDATE engine_sessions SET cost_total = ?, cost_ref = ? WHERE ${byKey}`;
    this.db.run(sql, [usd, ref, agentId, thread, engine]);
  }

  setContextWindow(agentId: string, thread: string, engine: string, window: number): void {
    const sql = `UPDATE engine_sessions SET context_window = ? WHERE ${byKey}`;
    this.db.run(sql, [Math.round(window), agentId, thread, engine]);
  }

  remove(agentId: string, thread: string, engine: string, at?: number): void {
    const stored = this.get(agentId, thread, engine);
    if (!stored) return;
    this.db.tx(() => {
      this.supersede(stored, at ?? stored.updatedAt);
      this.db.run(`DELETE FROM engine_sessions WHERE ${byKey}`, [agentId, thread, engine]);
    });
  }

  /** All that the agent had, those that were replaced before among them. */
  forget(agentId: string): void {
    const kv = new KvStore(this.db);
    this.db.tx(() => {
      for (const { conversationId, engine } of this.ofAgent(agentId)) this.remove(agentId, conversationId, engine);
      for (const { key, value, updatedAt } of kv.list<Superseded>(supersededSessions)) {
        if (value?.agentId === agentId) kv.set(supersededSessions, key, { ...value, forgotten: true }, updatedAt);
      }
    });
    this.#tellListeners();
  }

  removeAll(): void {
    for (const { agentId, conversationId, engine } of this.#sessions('1', []))
      this.remove(agentId, conversationId, engine);
  }

  /** For sessions that the engine deletes by itself, so none is left to sweep. Gives their number. */
  deleteOfAccount(accountId: string, engine: string): number {
    return this.db.run('DELETE FROM engine_sessions WHERE account_id = ? AND engine = ?', [accountId, engine]).changes;
  }

  #tellListeners(): void {
    for (const listener of listeners.get(this.db) ?? []) attempt(listener);
  }

  #sessions(condition: string, params: string[]): EngineSession[] {
    const sql = `SELECT * FROM engine_sessions WHERE ${condition} ORDER BY updated_at DESC`;
    return this.db.all(sql, params).map(sessionFromRow);
  }
}

function sessionFromRow(row: Row): EngineSession {
  const [usd, ref] = [numberOrUndefined(row.cost_total), textOrUndefined(row.cost_ref)];
  return eachField({
    agentId: String(row.agent_id),
    conversationId: String(row.conversation_id),
    engine: String(row.engine),
    accountId: textOrUndefined(row.account_id),
    ref: String(row.session_ref),
    generation: Number(row.generation),
    cursorSeq: Number(row.cursor_seq),
    contextTokens: numberOrUndefined(row.context_tokens),
    contextWindow: numberOrUndefined(row.context_window),
    model: textOrUndefined(row.model),
    promptKey: textOrUndefined(row.prompt_key),
    mode: textOrUndefined(row.mode),
    updatedAt: Number(row.updated_at),
    costTotal: usd !== undefined && ref ? eachField<NonNullable<EngineSession['costTotal']>>({ ref, usd }) : undefined,
  });
}
