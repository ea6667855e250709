import { asText } from '../../../common/json.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { RunItem } from '../../../common/records/run.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { pathKey } from '../../../machine/files/path-keys.ts';
import { resolveRealPath } from '../../../machine/files/real-path.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { callKey } from '../../tools/pipeline/call-journal.ts';
import { workFolder } from './work-folder.ts';

const touchLifeMs = 2 * hourMs;
const recentMs = 10 * minuteMs;
const maxKept = 2000;

/** Follows the journal to know who works on which files, so that agents do not undo each other's work unawares. */
export class WorkPresence {
  readonly ledger: FileLedger;

  constructor(private readonly services: Services) {
    const isRunning = (runId: string) => services.turns.activity().some((live) => live.runId === runId);
    this.ledger = new FileLedger(services.clock, isRunning);
  }

  start(): void {
    const { bus, log } = this.services;
    bus.on('run.item', (item) => guarded(log, 'file touch not noted', () => this.#see(item)));
    bus.on('ids.moved', () => this.ledger.clear());
  }

  realDir(path: string): string {
    return resolveRealPath(path);
  }

  cwdFor(agent: Agent): string {
    return workFolder(this.services, agent.id);
  }

  #see({ kind: itemKind, name = '', data, runId }: RunItem): void {
    const { runs, agents, paths, clock, tools } = this.services;
    const kind = itemKind === 'tool_result' && data.ok === true && tools.get(name)?.touches;
    if (!kind) return;
    const call = runs.itemByKey(callKey({ runId, callId: asText(data.callId) }))?.data;
    const agent = agents.get(runs.get(runId)?.agentId ?? '');
    if (typeof call?.resource !== 'string' || call.deviceId || !agent) return;
    const file = resolveRealPath(call.resource, paths.workspace);
    this.ledger.add({
      kind,
      agentId: agent.id,
      agentName: agent.name,
      file,
      key: pathKey(file),
      at: clock.now(),
      runId,
    });
  }
}

/** One agent's write to a file. */
export interface FileChange {
  agentId: string;
  agentName: string;
  file: string;
  /** Equal for all spellings of the file's path. */
  key: string;
  at: number;
  runId: string;
}

interface FileTouch extends FileChange {
  kind: 'read' | 'write';
}

/** The files that agents have read and written lately. It lives in memory only. */
class FileLedger {
  /** Oldest first: the latest of each agent, file and kind. */
  readonly #touches = new Map<string, FileTouch>();
  /** Oldest first: the changes made to a file while the agent `to` was working on it. */
  readonly #notes = new Map<string, FileChange & { to: string }>();

  constructor(
    private readonly clock: Clock,
    readonly isRunning: (runId: string) => boolean,
  ) {}

  add(touch: FileTouch): void {
    const { agentId, key, kind } = touch;
    for (const other of kind === 'write' ? this.#touches.values() : []) {
      if (other.key === key && other.agentId !== agentId && this.isRunning(other.runId))
        putLast(this.#notes, [other.agentId, agentId, key].join('\n'), { ...touch, to: other.agentId });
    }
    putLast(this.#touches, [agentId, key, kind].join('\n'), touch);
  }

  /** Others' changes to files while this agent worked on them, newest first. Each is given once. */
  takeNotes(agentId: string): FileChange[] {
    const own = [...this.#notes].filter(([, { to }]) => to === agentId);
    for (const [id] of own) this.#notes.delete(id);
    const since = this.clock.now() - touchLifeMs;
    return own.flatMap(([, note]) => (note.at >= since ? note : [])).reverse();
  }

  touchedBy(agentId: string): FileChange[] {
    return this.#within(touchLifeMs, (touch) => touch.agentId === agentId);
  }

  /** The writes of all other agents in the last minutes or in running turns, newest first. */
  recentChanges(agentId: string): FileChange[] {
    return this.#within(recentMs, (touch) => touch.kind === 'write' && touch.agentId !== agentId);
  }

  clear(): void {
    this.#touches.clear();
    this.#notes.clear();
  }

  #within(ms: number, test: (touch: FileTouch) => boolean): FileChange[] {
    const since = this.clock.now() - ms;
    return [...this.#touches.values()]
      .filter((touch) => test(touch) && (touch.at >= since || this.isRunning(touch.runId)))
      .reverse();
  }
}

function putLast<Value>(map: Map<string, Value>, key: string, value: Value): void {
  map.delete(key);
  map.set(key, value);
  const [oldest] = map.keys();
  if (map.size > maxKept && oldest) map.delete(oldest);
}
