import { dropUndefined, setFields } from '../../../common/columns.ts';
import { humanId, systemId } from '../../../common/ids.ts';
import type { Task, TaskResult } from '../../../common/records/task.ts';
import { agentOwnerOf } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { wordsOfTasks } from '../../turns/input/words-of.ts';
import { wakeOrNotify } from '../work/wake-or-notify.ts';

export interface Verdict {
  /** The result may stand. */
  ok: boolean;
  /** It was really tested. */
  checked: boolean;
  reason: string;
  /** The runtime's own checks refuted it. */
  fact?: boolean;
}

const uncheckedBecause: [RegExp, string][] = [
  [/no verifier|no decision/i, 'no verifier connected'],
  [/unsure/i, 'the verifier was unsure'],
  [/failed/i, 'the verifier could not run'],
  [/no done-condition/i, 'no done-condition'],
];

/** Has the companion model check a result against its task's done condition, and writes down what it found. */
export class TaskVerifier {
  /** Only a task's newest check may write. */
  readonly #current = new Map<string, number>();
  #checks = 0;

  constructor(private readonly services: Services) {}

  start(task: Task, by: string): void {
    const { id: taskId, result } = task;
    this.forget(taskId);
    if (!task.doneWhen || !result || by === humanId) return;
    const check = ++this.#checks;
    const isCurrent = () => this.#current.get(taskId) === check;
    this.#current.set(taskId, check);
    const verify = async () => {
      const verdict = await this.services.subconscious.verify(task, result);
      if (isCurrent()) this.#record(taskId, verdict);
    };
    void guardedAsync(this.services.log, 'task verification failed', verify, { taskId }).then(() => {
      if (isCurrent()) this.forget(taskId);
    });
  }

  /** Takes up what the end of the last process cut off: such a claim would stand unchecked for good. */
  resume(): void {
    const { clock, pcs, tasks } = this.services;
    const lately = { includeSteps: true, status: ['done'], completedSince: clock.now() - dayMs } as const;
    for (const task of tasks.repo.list(lately)) {
      const { verification, verificationNote } = task.result ?? {};
      const owner = agentOwnerOf(task);
      const isOurs = owner ? !pcs.agentElsewhere(owner) : pcs.seesTo(task.id);
      const isCutOff = verification === 'claimed_by_agent' && !verificationNote && !this.#current.has(task.id);
      if (isCutOff && isOurs) this.start(task, owner ?? systemId);
    }
  }

  forget(taskId: string): void {
    this.#current.delete(taskId);
  }

  /** Checks that are under way would write to the tasks that have these ids now. */
  forgetAll(): void {
    this.#current.clear();
  }

  #record(taskId: string, verdict: Verdict): void {
    const { services } = this;
    const task = services.tasks.repo.get(taskId);
    if (task?.status !== 'done' || !task.result || task.result.verification === 'reported_by_human') return;
    const result: TaskResult = dropUndefined({ ...task.result, ...outcomeOf(verdict) });
    services.tasks.emit(services.tasks.mutate(taskId, (draft) => setFields(draft, { result }), task.rev));

    const owner = agentOwnerOf(task);
    if (verdict.ok || !verdict.fact || !owner) return;
    const note = `The runtime checked my result: ${cutText(verdict.reason, 300)}
If it is right, what is missing becomes a new to-do of mine (tasks.add); otherwise I leave it done.`;
    const wokenBy = wordsOfTasks(task);
    wakeOrNotify(services, owner, { reason: 'task', taskId, key: `verify:${taskId}`, note, wokenBy });
  }
}

function outcomeOf({ ok, checked, reason }: Verdict): Pick<TaskResult, 'verification' | 'verificationNote'> {
  if (ok && checked) return { verification: 'verified', verificationNote: undefined };
  const verificationNote = ok
    ? `Not independently checked: ${whyUnchecked(reason)}`
    : `Verifier disagrees: ${cutText(reason, 200)}`;
  return { verification: 'claimed_by_agent', verificationNote };
}

function whyUnchecked(reason: string): string {
  const known = uncheckedBecause.find(([pattern]) => pattern.test(reason));
  return known?.[1] ?? cutText(reason.replace(/;?\s*result accepted as claimed\.?\s*$/i, ''), 120);
}
