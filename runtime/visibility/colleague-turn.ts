// A turn that follows a colleague's words is theirs: its tools show the agent what that colleague sees, and `whom-it-reaches.ts`
// says to whom it may write unasked. Its journal names them, so that whoever acts on what it wrote works for them too.
import { externalLabel, isExternalId } from '../../common/chats/external-ids.ts';
import { isPersonId, ownerEntryId } from '../../common/ids.ts';
import { asText } from '../../common/json.ts';
import type { Agent } from '../../common/records/agent.ts';
import type { Person } from '../../common/records/person.ts';
import type { Run } from '../../common/records/run.ts';
import type { Task } from '../../common/records/task.ts';
import { rootTaskId } from '../../common/tasks/task-state.ts';
import { threadOf } from '../../common/threads.ts';
import type { Services } from '../services.ts';
import { forColleagues } from '../storage/runs/run-item-store.ts';
import { colleagueReadsFrom } from './chat-access.ts';
import { colleagueMaySeeFile, type FileSight } from './colleague-files.ts';
import { asCrowd, isMailSender, isOutsider, scriptId } from './colleague-ids.ts';
import { leaderBehind, leaderMaySeeFile, leaderReadsFrom, leaderSeesTask } from './companys-leader.ts';
import { cameFromApp, outsiderMaySeeFile, outsiderReadsFrom } from './outsider-access.ts';
import { colleagueCanSeeTask } from './readable-tasks.ts';
import { chatMateReads, colleagueReads, errandReads, leaderReads, type Reader } from './readers.ts';
import { isNearbyTurn } from './words-nearby.ts';

export type ColleagueTurnNeeds = Pick<
  Services,
  'db' | 'kv' | 'numbers' | 'agents' | 'runs' | 'chats' | 'tasks' | 'people'
>;

export function colleaguesBehind({ runs }: Pick<Services, 'runs'>, ...runIds: string[]): string[] {
  if (runIds.length === 0) return [];
  return runs.notes(runIds, forColleagues).flatMap(({ data }) => [data.people].flat().map(asText));
}

export function isForSame(people: readonly string[], others: readonly string[]): boolean {
  return people.length === others.length && people.every((id) => others.includes(id));
}

export function noteColleagues(services: Pick<Services, 'runs'>, runId: string, people: readonly string[]): void {
  const known = colleaguesBehind(services, runId);
  const added = [...new Set(people)].filter((id) => !known.includes(id));
  if (added.length > 0) services.runs.item(runId, { kind: 'note', name: forColleagues, data: { people: added } });
}

/** Whoever has no access any more counts as somebody outside: what they have ordered goes on with no more rights than that. */
export function asTheyStand(services: Pick<Services, 'people' | 'numbers'>, ids: readonly string[]): string[] {
  return ids.map((id) => (hasLeft(services, id) ? `ext:former:${id}` : id));
}

/** A member's PC knows its colleagues from the company's lists alone. */
export function hasLeft({ people, numbers }: Pick<Services, 'people' | 'numbers'>, id: string): boolean {
  if (!isPersonId(id)) return false;
  const colleague = people.repo.get(id);
  return colleague ? colleague.status === 'revoked' : numbers.userOf(id)?.status !== 'active';
}

/** Whose context a turn goes on in. */
export function threadOfTurn(
  services: Pick<Services, 'runs'>,
  { runId, split }: { runId: string; split?: string | { splitId: string } },
): string {
  const apart = isNearbyTurn(services.runs.get(runId));
  return threadOf(split ? { split } : { colleagues: colleaguesBehind(services, runId), apart });
}

/** Nothing for a turn that follows nobody but the owner and the company's agents. */
export function colleagueView(services: ColleagueTurnNeeds, runId: string | undefined): ColleagueView | undefined {
  const people = runId ? colleaguesBehind(services, runId) : [];
  const run = runId && people.length > 0 ? services.runs.get(runId) : undefined;
  return run && new ColleagueView(services, people, run);
}

/** The `refusedNow` of tools that change agents, take secrets out or let others speak as the owner. */
export function refusedToColleagues({
  services,
  runId,
}: {
  services: ColleagueTurnNeeds;
  runId: string;
}): string | undefined {
  const view = colleagueView(services, runId);
  return view && `${view.why}. This is the owner's alone to order: I tell them so.`;
}

/** For a refusal that tells what there is: a turn for others gets none, and the owner is asked. */
export function inOwnTurn<Context extends { services: ColleagueTurnNeeds; runId: string }, Args>(
  refusal: (context: Context, args: Args) => string | undefined,
) {
  return (context: Context, args: Args): string | undefined =>
    colleagueView(context.services, context.runId) ? undefined : refusal(context, args);
}

/** What all the colleagues behind a turn see. */
export class ColleagueView implements Reader {
  readonly isOwner = false;
  #readers: Reader[] | undefined;

  constructor(
    private readonly services: ColleagueTurnNeeds,
    readonly people: readonly string[],
    readonly run: Run,
  ) {}

  get names(): string {
    return namesOfColleagues(this.services, this.people);
  }

  /** For whom the owner allows something for good. */
  get crowd(): string[] {
    return asCrowd(this.people);
  }

  /** By these, not by `people`, goes what the turn may do. */
  get standing(): string[] {
    return asTheyStand(this.services, this.people);
  }

  /** Nobody but senders of mail: what the turn tells the owner stands in the chat of their mailbox. */
  get isMail(): boolean {
    return this.people.every(isMailSender);
  }

  /** Why something is out of reach. */
  get why(): string {
    const { names } = this;
    const isLed = leaderBehind(this.services, this.run.agentId).length > 0;
    const start = isLed ? `On this PC I work for ${names}` : `This turn follows what ${names} said`;
    return `${start}, so I see and write only what ${names} can read`;
  }

  /** The time from which they read the chat; nothing for a chat that is closed to one of them. */
  readsFrom(chatId: string): number | undefined {
    const from = Math.max(...this.standing.map((id) => this.#readsFrom(id, chatId) ?? Infinity));
    return from === Infinity ? undefined : from;
  }

  #readsFrom(id: string, chatId: string): number | undefined {
    const { db } = this.services;
    if (id === ownerEntryId) return leaderReadsFrom(this.services, this.run.agentId, chatId);
    return this.#isFromElsewhere(id) ? outsiderReadsFrom(db, id, chatId) : colleagueReadsFrom(db, id, chatId);
  }

  reads({ conversationId, createdAt }: { conversationId: string; createdAt: number }): boolean {
    return createdAt >= (this.readsFrom(conversationId) ?? Infinity);
  }

  /** The turn's own work too: it could not be done unseen. */
  sees(task: Pick<Task, 'id' | 'parentId'>): boolean {
    const own = this.run.taskId ? this.services.tasks.repo.get(this.run.taskId) : undefined;
    if (own && rootTaskId(own) === rootTaskId(task)) return true;
    return this.standing.every((id) =>
      id === ownerEntryId
        ? leaderSeesTask(this.services, this.run.agentId, task)
        : colleagueCanSeeTask(this.services.db, id, task),
    );
  }

  seesFile(fileId: string, sight?: FileSight): boolean {
    const { db } = this.services;
    return this.standing.every((id) => {
      if (isMailSender(id)) return cameFromApp(db, this.run.id, fileId);
      if (id === ownerEntryId) return leaderMaySeeFile(this.services, this.run.agentId, fileId);
      return this.#isFromElsewhere(id)
        ? outsiderMaySeeFile(db, id, fileId)
        : colleagueMaySeeFile(db, id, fileId, sight);
    });
  }

  /** Who works in the turn is known to those whom it works for. */
  seesAgent(agent: Agent): boolean {
    return agent.id === this.run.agentId || this.#all((reader) => reader.seesAgent(agent));
  }

  seesSpace(spaceId: string): boolean {
    return this.#all((reader) => reader.seesSpace(spaceId));
  }

  seesPerson(person: Person): boolean {
    return this.#all((reader) => reader.seesPerson(person));
  }

  #all(sees: (reader: Reader) => boolean): boolean {
    this.#readers ??= this.standing.map((id) => this.#readerOf(id));
    return this.#readers.every(sees);
  }

  #readerOf(id: string): Reader {
    const { db, agents, people } = this.services;
    if (id === ownerEntryId) return leaderReads;
    if (isMailSender(id) || id === scriptId) return errandReads(agents.get(this.run.agentId)?.spaceId);
    const colleague = people.repo.get(id);
    return colleague ? colleagueReads(db, colleague) : chatMateReads(db, id);
  }

  /** On a member's PC the people of the company have no entry: they see the chats that they are in. */
  #isFromElsewhere(id: string): boolean {
    return isOutsider(id) || !this.services.people.repo.get(id);
  }

  seesRun({ id, conversationId, taskId }: Run): boolean {
    if (id === this.run.id) return true;
    if (conversationId) return this.readsFrom(conversationId) !== undefined;
    const task = taskId ? this.services.tasks.repo.get(taskId) : undefined;
    return task !== undefined && this.sees(task);
  }
}

export function namesOfColleagues(services: Pick<Services, 'people'>, people: readonly string[]): string {
  return [...new Set(people.map((id) => nameOfColleague(services, id)))].join(' and ');
}

/** For what is allowed to them for good. Nothing where that is allowed to nobody else. */
export function crowdNames(services: Pick<Services, 'people'>, people: readonly string[]): string | undefined {
  if (!people.some((id) => isMailSender(id) || id === scriptId)) return undefined;
  const nameOf = (id: string) => {
    if (isMailSender(id)) return 'whoever writes to this mailbox';
    return id === scriptId ? 'every script' : nameOfColleague(services, id);
  };
  return [...new Set(people.map(nameOf))].join(' and ');
}

function nameOfColleague({ people }: Pick<Services, 'people'>, id: string): string {
  if (isMailSender(id)) return 'the sender of a mail';
  if (id === scriptId) return 'a script';
  return isExternalId(id) ? externalLabel(id) : (people.nameOf(id) ?? 'a former colleague');
}
