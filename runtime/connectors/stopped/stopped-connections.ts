import { isDeepStrictEqual } from 'node:util';
import { dropUndefined } from '../../../common/columns.ts';
import { isHumanId, systemId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { agentOwnerOf, assigneeOf, isClosedStatus } from '../../../common/tasks/task-state.ts';
import { capitalized } from '../../../common/text/cut-text.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import type { FinishInput } from '../../tasks/work/changes/finish-task.ts';
import { titleAndId } from '../../tasks/work/texts.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import type { Connection, ConnectionKind, ConnectionWatch, ConnectionWork } from './connection-watch.ts';

const namespace = 'connections';
const lastTryKey = 'last-try';
const origin = { source: 'system', label: 'Connection stopped' };
/** So many daily tries in a row must fail before somebody hears of a connection that is only away. */
const maxDaysAway = 2;

interface Known {
  /** One that never worked is still being set up, and the person sees it there. */
  worked?: true;
  /** The work made of its last stop. */
  taskId?: string;
  /** When work was made of it. */
  times?: number[];
  daysAway?: number;
  /** An agent has ended this work, and the connection is still stopped: from now on it is the person's. */
  inVain?: true;
}

/**
 * The one way in which a connection that stopped is heard of: it becomes a to-do, or work for an agent, is tried once a
 * day, and closes that work when it works again.
 */
export class StoppedConnections {
  #stops: (() => void)[] = [];

  constructor(
    private readonly services: Pick<Services, 'clock' | 'log' | 'db' | 'kv' | 'bus' | 'tasks' | 'pcs' | 'scheduler'>,
    private readonly watches: Record<ConnectionKind, ConnectionWatch>,
  ) {}

  start(): void {
    const { scheduler, clock, kv, bus } = this.services;
    const lastTryAt = kv.get<number>(namespace, lastTryKey) ?? clock.now();
    this.#stops = [
      ...this.#all().map((watch) => watch.follow(() => this.#look(watch))),
      scheduler.every(dayMs, lastTryAt, () => this.tryAll()),
      bus.on('task.upserted', (task) => isClosedStatus(task.status) && agentOwnerOf(task) && this.#ended(task.id)),
    ];
    for (const watch of this.#all()) this.#look(watch);
  }

  stop(): void {
    for (const stop of this.#stops.splice(0)) stop();
  }

  /** Once a day. What comes of it, the watches tell. */
  tryAll(): void {
    const { kv, clock, log } = this.services;
    kv.set(namespace, lastTryKey, clock.now(), clock.now());
    for (const watch of this.#all()) {
      for (const { kind, id, state } of watch.list()) {
        const known = this.#known(kind, id);
        if (state === 'away') this.#keep(kind, id, { ...known, daysAway: (known.daysAway ?? 0) + 1 });
        const isToBeTried = state === 'away' || state === 'stopped' || (state !== 'works' && this.#openWork(known));
        if (isToBeTried) void guardedAsync(log, 'connection not tried again', async () => watch.tryAgain(id), { id });
      }
      this.#look(watch);
    }
  }

  /** Whether the agent that ended this work has mended anything, the next try shows. */
  #ended(taskId: string): void {
    for (const watch of this.#all())
      for (const { kind, id, state } of watch.list())
        if (state === 'stopped' && this.#known(kind, id).taskId === taskId)
          void guardedAsync(this.services.log, 'connection not tried again', async () => watch.tryAgain(id), { id });
  }

  /** Several kinds may have one watch. */
  #all(): ConnectionWatch[] {
    return [...new Set(Object.values(this.watches))];
  }

  #look(watch: ConnectionWatch): void {
    const { log, db, kv } = this.services;
    const connections = watch.list();
    for (const connection of connections) {
      const { kind, id } = connection;
      guarded(log, 'stopped connection not told of', () => db.tx(() => this.#follow(connection)), { kind, id });
    }
    const present = new Set(connections.map(({ kind, id }) => `${kind}:${id}`));
    const kinds = Object.entries(this.watches).flatMap(([kind, one]) => (one === watch ? kind : []));
    for (const key of kinds.flatMap((kind) => kv.keys(namespace, `${kind}:`))) {
      if (present.has(key)) continue;
      const drop = () => {
        this.#end(kv.get<Known>(namespace, key), { status: 'dropped', summary: 'The connection was removed.' });
        kv.delete(namespace, key);
      };
      guarded(log, 'work on a removed connection not closed', () => db.tx(drop), { key });
    }
  }

  #follow(connection: Connection): void {
    const { kind, id, name, state } = connection;
    const known = this.#known(kind, id);
    const { worked, times } = known;
    if (state === 'works') {
      this.#end(known, { status: 'done', summary: `${name} works again.` });
      this.#keep(kind, id, { worked: true, times });
    } else if (state === 'off') {
      this.#end(known, { status: 'dropped', summary: `${name} was switched off.` });
      this.#keep(kind, id, { worked, times });
    } else if (state === 'stopped' || (state === 'away' && (known.daysAway ?? 0) >= maxDaysAway)) {
      this.#tell(connection, known);
    }
  }

  #tell({ kind, id, work }: Connection, known: Known): void {
    const { tasks, pcs, clock } = this.services;
    const now = clock.now();
    const last = known.taskId ? tasks.repo.get(known.taskId) : undefined;
    const inVain = known.inVain ?? (last && endedByAgent(last));
    // The person who said no to it, or deleted it, is asked no more. Who ticked it off is, a day later.
    const isAsked = known.taskId && !(last && endedByAgent(last));
    if (isAsked && (last?.status !== 'done' || Math.abs(now - last.createdAt) < dayMs)) return;
    const times = (known.times ?? []).filter((at) => Math.abs(now - at) < dayMs);
    const wanted = work({ tries: times.length, inVain: inVain === true });
    const assigneeId = wanted.assigneeId ?? pcs.person();
    const about = `connection:${kind}:${id}:`;
    const twin = tasks.repo
      .openAbout(about, systemId)
      .find((task) => task.assigneeKind !== 'human' || [assigneeId, pcs.person()].includes(assigneeOf(task)));
    if (!twin && !known.worked) return;
    const clientId = `${about}${now}:${times.length}`;
    const notes = namingPc(wanted, pcs);
    const { id: taskId } =
      twin ?? tasks.create({ ...wanted, notes, assigneeId, origin, createdBy: systemId }, { clientId });
    this.#keep(kind, id, { ...known, taskId, times: [...times, now], inVain: inVain || undefined });
  }

  #openWork({ taskId }: Known): boolean {
    const task = taskId ? this.services.tasks.repo.get(taskId) : undefined;
    return task !== undefined && !isClosedStatus(task.status);
  }

  #end(known: Known | undefined, ending: FinishInput): void {
    if (known?.taskId && this.#openWork(known)) this.services.tasks.finish(known.taskId, ending, systemId);
  }

  #known(kind: ConnectionKind, id: string): Known {
    return this.services.kv.get<Known>(namespace, `${kind}:${id}`) ?? {};
  }

  #keep(kind: ConnectionKind, id: string, known: Known): void {
    const { kv, clock } = this.services;
    const next = dropUndefined(known);
    if (!isDeepStrictEqual(next, this.#known(kind, id))) kv.set(namespace, `${kind}:${id}`, next, clock.now());
  }
}

/** Each of the person's PCs tells of its own connection, and all show what it told. */
function namingPc({ notes = '' }: ConnectionWork, pcs: Services['pcs']): string {
  const pc = pcs.own().length > 0 ? (pcs.nameOf() ?? '') : '';
  return notes.includes(pc) ? notes : `${notes} This is about ${pc}.`;
}

/** For an agent that met the stop: it need not ask the person once more, and its work can go on by itself. */
export function whoSeesToStop({ services, reader }: ToolContext, connector: Connector): string | undefined {
  const { kv, tasks } = services;
  const { taskId = '' } = kv.get<Known>(namespace, `${connector.transport}:${connector.id}`) ?? {};
  const task = tasks.repo.get(taskId);
  if (!task || isClosedStatus(task.status) || !reader.seesTask(task)) return undefined;
  const holder = capitalized(memberDisplayName(services, assigneeOf(task)));
  return `${holder} has a to-do for that already: ${titleAndId(task, 120)}. Work that needs it goes after that one.`;
}

function endedByAgent(task: Task): boolean {
  const end = task.ledger.changes?.findLast(({ kind }) => kind === 'finish');
  return isClosedStatus(task.status) && agentOwnerOf(task) !== undefined && !isHumanId(end?.by ?? '');
}
