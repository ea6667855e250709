// Whoever calls the runtime by `ot`, or follows its events: an agent beside its tools, or a script, which may be one that left its
// name out. It is told no more of what was said at home than an agent's tools would tell.
import { OstrelError } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { homeNoteReader, readsNote } from '../../models/home/home-notes.ts';
import type { Services } from '../../services.ts';
import { TurnReader } from './turn-reader.ts';

type Needs = ConstructorParameters<typeof TurnReader>[0];

/** Beside `id`, the names under which parameters and answers say what record they are about. */
const aboutKeys = ['conversationId', 'taskId', 'runId', 'messageId', 'scheduleId'];
const lists = ['ids', 'conversationIds', 'messageIds'];

/** For one call or one event. */
export class CallReader {
  readonly #reader: TurnReader;
  readonly #mayRead: (path: string) => boolean;
  readonly #known = new Map<string, boolean | undefined>();

  constructor(
    private readonly services: Needs & Pick<Services, 'scheduler'>,
    { agentId = '', runId }: { agentId?: string; runId?: string },
  ) {
    this.#reader = new TurnReader(services, agentId, runId);
    this.#mayRead = homeNoteReader(services, { agentId, runId });
  }

  /** Refuses a call about a record that is not for its caller. */
  check(params: JsonObject): void {
    const named = lists.flatMap((key) => params[key] ?? []);
    if (this.isClosed(params) || named.some((id) => this.#isClosedId(id)))
      throw new OstrelError('forbidden', `${this.#reader.why}.`);
  }

  /** Whether this is a record, or tells of one, that is not for the caller. */
  isClosed(value: JsonObject): boolean {
    // Turns for others have no `ot` at all.
    if (this.#reader.seesAll || !this.#reader.isOwner) return false;
    if (typeof value.id === 'string' && !readsNote(this.#mayRead, value as unknown as KnowledgeItem)) return true;
    // What a search found has the line's words beside it.
    if (isPlainObject(value.message) && this.isClosed(value.message)) return true;
    return this.#isClosedId(value.id) ?? aboutKeys.some((key) => this.#isClosedId(value[key]));
  }

  /** The answer without such records. Of one that the call itself has made, its id is left. */
  told(answer: unknown): unknown {
    if (this.#reader.seesAll || !this.#reader.isOwner) return answer;
    return isPlainObject(answer) && this.isClosed(answer) ? { id: answer.id } : this.#without(answer);
  }

  #without(value: unknown): unknown {
    const isOpen = (one: unknown) => !isPlainObject(one) || !this.isClosed(one);
    if (Array.isArray(value)) return value.filter(isOpen).map((one) => this.#without(one));
    if (!isPlainObject(value) || Object.getPrototypeOf(value) !== Object.prototype) return value;
    const open = Object.entries(value).filter(([, one]) => isOpen(one));
    const told = Object.fromEntries(open.map(([key, one]) => [key, this.#without(one)]));
    // A task shows the title of the chat that it is from.
    return told.conversationTitle && this.#isClosedId(told.conversationId) ? { ...told, conversationTitle: '' } : told;
  }

  /** Nothing for what names no record. */
  #isClosedId(id: unknown): boolean | undefined {
    if (typeof id !== 'string' || !id) return undefined;
    if (!this.#known.has(id)) this.#known.set(id, this.#look(id));
    return this.#known.get(id);
  }

  #look(id: string): boolean | undefined {
    const { tasks, chats, runs, scheduler } = this.services;
    const task = tasks.repo.get(id);
    if (task) return !this.#reader.seesTask(task);
    if (chats.get(id)) return !this.#reader.seesChat(id);
    const run = runs.get(id);
    if (run) return !this.#reader.seesRun(run);
    const line = chats.message(id);
    if (line) return this.#isClosedId(line.conversationId) || !this.#reader.seesLine(line);
    const schedule = scheduler.get(id);
    return schedule && this.#reader.schedules([schedule]).length === 0;
  }
}
