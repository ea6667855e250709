import { asText } from '../../../../common/json.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Run } from '../../../../common/records/run.ts';
import type { Services } from '../../../services.ts';
import { isFromOutside } from '../../../turns/dispatch/from-outside.ts';

/**
 * Which word of a person the newest lines of each chat go back to: the how many-th since the app started. Agents carry it from
 * chat to chat, and in each one it begins their exchange anew once, so that none goes on for ever by a single word.
 */
export class PersonsWords {
  #count = 0;
  readonly #chats = new Map<string, number>();
  /** By agent: its newest turn that a person set off by something else than a line, such as a routine. */
  readonly #turns = new Map<string, { runId: string; nth: number }>();

  constructor(private readonly services: Services) {}

  said(chatId: string): void {
    this.#chats.set(chatId, ++this.#count);
  }

  /** Whether this agent's line is the first in its chat that goes back to such a word. */
  arriveWith({ conversationId, runId }: Message): boolean {
    const run = runId ? this.services.runs.get(runId) : undefined;
    const nth = run ? this.#newestBehind(run) : 0;
    if (nth <= (this.#chats.get(conversationId) ?? 0)) return false;
    this.#chats.set(conversationId, nth);
    return true;
  }

  #newestBehind(run: Run): number {
    const isOrdered = isFromOutside(this.services, { ...run, reason: run.trigger });
    const heard = this.#chatsBehind(run).map((id) => this.#chats.get(id) ?? 0);
    return Math.max(isOrdered ? this.#nthOf(run) : 0, ...heard);
  }

  #nthOf({ id: runId, agentId }: Run): number {
    const last = this.#turns.get(agentId);
    if (last?.runId === runId) return last.nth;
    this.#turns.set(agentId, { runId, nth: ++this.#count });
    return this.#count;
  }

  /** The turn's own, those whose lines came in while it ran, and the one in which its task was given. */
  #chatsBehind({ id, conversationId = '', taskId = '' }: Run): string[] {
    const { db, tasks } = this.services;
    const sql = `SELECT DISTINCT data ->> '$.conversationId' AS chatId FROM run_items
      WHERE run_id = ? AND kind = 'note' AND data ->> '$.steered'`;
    const steered = db.all(sql, [id]).map(({ chatId }) => asText(chatId));
    return [conversationId, tasks.repo.get(taskId)?.conversationId ?? '', ...steered];
  }
}
