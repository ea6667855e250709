// Whoever is told something in a turn: those for whom it works, and the models that may go on with what it reads. What a turn
// is told of the company's words and work, it is told by this one reader.
import type { Agent } from '../../../common/records/agent.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Run } from '../../../common/records/run.ts';
import type { Schedule } from '../../../common/records/schedule.ts';
import type { Task } from '../../../common/records/task.ts';
import { assigneeOf, assignerOf, rootTaskId } from '../../../common/tasks/task-state.ts';
import { isHomeChat, worksAtHome } from '../../models/home/home-chats.ts';
import { type HomeNeeds, hearsHomeWords } from '../../models/home/home-notes.ts';
import { isNearbyLine } from '../../models/home/nearby-line.ts';
import { modelsAway } from '../../models/routing/policy/bond.ts';
import { type ColleagueTurnNeeds, type ColleagueView, colleagueView } from '../../visibility/colleague-turn.ts';
import type { Reader } from '../../visibility/readers.ts';
import { isHomeTurn } from '../../visibility/words-nearby.ts';

declare const shown: unique symbol;

/** A record that its reader may be told of. Texts for agents are written of nothing else, and `TurnReader` alone makes one. */
export type Shown<Record> = Record & { readonly [shown]: true };

/** What was said to the agent, and woke the turn that reads it: these lines chose the model, so no reader leaves one out. */
export function saidToTurn(lines: readonly Message[]): Shown<Message>[] {
  return [...lines] as Shown<Message>[];
}

/** For one call or one prompt: people may join a turn while it runs. */
export class TurnReader implements Reader {
  readonly #atHome = new Map<string, boolean>();
  #people: { view: ColleagueView | undefined } | undefined;
  #hearsHome: boolean | undefined;
  #ownWork: { id: string | undefined } | undefined;

  constructor(
    private readonly services: ColleagueTurnNeeds & HomeNeeds,
    readonly agentId: string,
    /** Undefined: the text is written ahead for one of the agent's later turns. */
    readonly runId: string | undefined,
  ) {}

  /** For what is written ahead for a turn that runs at home. */
  static atHome(services: ColleagueTurnNeeds & HomeNeeds, agentId: string): TurnReader {
    const reader = new TurnReader(services, agentId, undefined);
    reader.#hearsHome = true;
    return reader;
  }

  /** The others for whom the turn works. */
  get people(): ColleagueView | undefined {
    this.#people ??= { view: colleagueView(this.services, this.runId) };
    return this.#people.view;
  }

  get isOwner(): boolean {
    return this.people === undefined;
  }

  /** Why something is out of reach. */
  get why(): string {
    return (
      this.people?.why ?? 'It was told to an agent at home, which is for no model elsewhere, and mine may run there'
    );
  }

  get seesAll(): boolean {
    return this.isOwner && this.#hears;
  }

  seesAgent(agent: Agent): boolean {
    return this.people?.seesAgent(agent) !== false;
  }

  seesSpace(id: string): boolean {
    return this.people?.seesSpace(id) !== false;
  }

  seesPerson(person: Person): boolean {
    return this.people?.seesPerson(person) !== false;
  }

  tasks<One extends Task>(found: readonly One[]): Shown<One>[] {
    return found.flatMap((task) => this.task(task) ?? []);
  }

  /** A quest tells of its steps, so it comes with those alone that are for the reader. */
  task<One extends Task & { steps?: Task[] }>(task: One | undefined): Shown<One> | undefined {
    if (!task || !this.seesTask(task)) return undefined;
    const steps = task.steps?.filter((step) => this.seesTask(step));
    return (steps?.length === task.steps?.length ? task : { ...task, steps }) as Shown<One>;
  }

  /** Without the rooms of tasks that are not for the reader: a room is called as its task. */
  chats<One extends { id: string }>(found: readonly One[]): Shown<One>[] {
    const isRoom = ({ id }: One) => this.services.tasks.repo.get(id) !== undefined;
    return found.filter((chat) => this.seesAll || !isRoom(chat) || this.seesTaskOf(chat.id)) as Shown<One>[];
  }

  /** All but chats of agents at home that this one is not in. */
  seesChat(id: string): boolean {
    return this.#hears || this.services.chats.isMember(id, this.agentId) || !isHomeChat(this.services, id);
  }

  lines(found: readonly Message[]): Shown<Message>[] {
    return found.filter((line) => this.seesLine(line));
  }

  /** In the rooms of tasks that it is shown: of its turn's own work it reads all that was said there. */
  linesOfRoom(found: readonly Message[]): Shown<Message>[] {
    return found.filter((line) => this.isForPeople(line) && !this.#isClosedLine(line)) as Shown<Message>[];
  }

  /** Whether those for whom the turn works may read it, or it is about the turn's own work. */
  isForPeople(line: Message): boolean {
    return this.people?.reads(line) !== false || line.conversationId === this.#ownRoot;
  }

  seesLine(line: Message): line is Shown<Message> {
    return this.people?.reads(line) !== false && !this.#isClosedLine(line);
  }

  /** Theirs to read, were it not for the model. */
  isKeptHome(line: Message): boolean {
    return this.people?.reads(line) !== false && this.#isClosedLine(line);
  }

  schedules<One extends Schedule>(found: readonly One[]): Shown<One>[] {
    const isHome = ({ ownerId, payload }: One) =>
      payload.toldAtHome !== undefined || (ownerId !== this.agentId && this.#worksAtHome(ownerId));
    return found.filter((schedule) => this.#hears || !isHome(schedule)) as Shown<One>[];
  }

  seesRun(run: Run): run is Shown<Run> {
    if (this.people?.seesRun(run) === false) return false;
    if (this.#hears) return true;
    // The owner takes what an agent knows along to its new model, but not what was for the picked one alone.
    if (run.agentId === this.agentId) return run.route?.apart !== true;
    return !isHomeTurn(run) && (run.route !== undefined || !this.#worksAtHome(run.agentId));
  }

  /** For whoever has no more than its id, such as a search. */
  seesTaskOf(id: string): boolean {
    const task = this.seesAll || this.services.tasks.repo.get(id);
    return task === true || (task !== undefined && this.seesTask(task));
  }

  seesTask(task: Task): boolean {
    return this.people?.sees(task) !== false && (this.#hears || !this.#isHomeWork(task));
  }

  /** Also what is for models at home alone. */
  get #hears(): boolean {
    const isLater = this.runId === undefined;
    this.#hearsHome ??= isLater
      ? this.#worksAtHome(this.agentId) || !modelsAway(this.services)
      : hearsHomeWords(this.services, this);
    return this.#hearsHome;
  }

  #isClosedLine(line: Message): boolean {
    return !this.#hears && isNearbyLine(this.services, this.agentId, line);
  }

  #isHomeWork(task: Task): boolean {
    // The turn's own work could not be done unseen.
    if (rootTaskId(task) === this.#ownRoot) return false;
    if (task.ledger.toldAtHome) return true;
    // What it gave away or was given it knows already.
    if ([assignerOf(task), task.createdBy, assigneeOf(task)].includes(this.agentId)) return false;
    return this.#worksAtHome(task.assigneeKind === 'agent' ? assigneeOf(task) : task.createdBy);
  }

  get #ownRoot(): string | undefined {
    if (!this.#ownWork) {
      const { runs, tasks } = this.services;
      const own = tasks.repo.get(runs.get(this.runId ?? '')?.taskId ?? '');
      this.#ownWork = { id: own && rootTaskId(own) };
    }
    return this.#ownWork.id;
  }

  #worksAtHome(agentId: string): boolean {
    const known = this.#atHome.get(agentId) ?? worksAtHome(this.services, this.services.agents.get(agentId));
    this.#atHome.set(agentId, known);
    return known;
  }
}
