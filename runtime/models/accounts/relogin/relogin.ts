import { systemId } from '../../../../common/ids.ts';
import { usableNow } from '../../../../common/models/accounts/blocked.ts';
import { runnableAccounts } from '../../../../common/models/accounts/runnable-accounts.ts';
import { isManager } from '../../../../common/org/agent-role.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Task } from '../../../../common/records/task.ts';
import { isClosedStatus, openStatuses } from '../../../../common/tasks/task-state.ts';
import { cleanName } from '../../../../common/text/clean-name.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import type { FinishInput } from '../../../tasks/work/changes/finish-task.ts';
import type { NewTask } from '../../../tasks/work/changes/new-task.ts';
import { registerRelogin } from '../marks/report-signed-out.ts';
import { reloginAgentNotes, reloginTodoNotes } from './relogin-notes.ts';

const namespace = 'relogin';
const maxAgentTries = 3;
const origin = { source: 'system', label: 'Account signed out' };

interface ReloginRecord {
  /** The work made last, while it is open. */
  taskId?: string;
  /** When work was made. */
  times: number[];
}

/** Turns a lapsed login into work for an agent, else for the person, and closes that work when the account is back. */
export class Relogin {
  #stops: (() => void)[] = [];

  constructor(
    private readonly services: Pick<
      Services,
      'clock' | 'log' | 'db' | 'kv' | 'bus' | 'pcs' | 'agents' | 'tasks' | 'accounts'
    >,
  ) {}

  start(): void {
    const { bus, accounts } = this.services;
    this.#stops = [
      bus.on('account.upserted', (account) => this.#settle(account)),
      bus.on('account.removed', ({ id }) => this.#drop(id, 'The account was removed.')),
      registerRelogin(accounts, this),
    ];
  }

  stop(): void {
    for (const stop of this.#stops.splice(0)) stop();
  }

  signedOut(account: Account): void {
    const { log, db } = this.services;
    guarded(log, 'sign-in work not created', () => db.tx(() => this.#makeWork(account)), { accountId: account.id });
  }

  openWork(accountId: string): Task | undefined {
    const { taskId } = this.#record(accountId);
    const task = taskId ? this.services.tasks.repo.get(taskId) : undefined;
    return task && !isClosedStatus(task.status) ? task : undefined;
  }

  #makeWork(account: Account): void {
    const { tasks, accounts, clock, kv, agents, pcs } = this.services;
    const title = `Sign in to ${cleanName(account.label)} again`;
    const twin = tasks.repo
      .list({ status: openStatuses, search: title })
      .some((task) => task.title === title && task.origin?.label === origin.label);
    const { state, enabled } = accounts.get(account.id) ?? account;
    if (twin || this.openWork(account.id) || state !== 'needs_login' || !enabled) return;

    const now = clock.now();
    const times = this.#record(account.id).times.filter((at) => now - at < dayMs);
    const teamCanRun = runnableAccounts(accounts.list()).some(
      (other) => other.id !== account.id && usableNow(other, now),
    );
    const reason = teamCanRun ? (times.length < maxAgentTries ? 'no_agent' : 'capped') : 'no_account';
    // The login lapsed on this PC, and its sign-in opens here alone.
    const here = agents.list().filter(({ id }) => !pcs.agentElsewhere(id));
    const agent = reason === 'no_agent' ? reloginAgent(here) : undefined;
    const device = pcs.self()?.name;
    const work: Partial<NewTask> = agent
      ? { notes: reloginAgentNotes(account, device), assigneeKind: 'agent', assigneeId: agent.id, priority: 1 }
      : { notes: reloginTodoNotes(account, reason, device), assigneeKind: 'human' };
    const clientId = `relogin:${account.id}:${now}:${times.length}`;
    const { id: taskId } = tasks.create({ ...work, title, origin, createdBy: systemId }, { clientId });
    kv.set(namespace, account.id, { taskId, times: [...times, now] }, now);
  }

  #settle(account: Account): void {
    if (!account.enabled) this.#drop(account.id, 'The account was switched off.');
    else if (usableNow(account, this.services.clock.now())) {
      const evidence = [{ kind: 'check', label: `Account state: ${account.state}` } as const];
      const ending = { status: 'done', summary: `${cleanName(account.label)} works again.`, evidence } as const;
      this.#close(account.id, ending, 'closing the sign-in work failed');
    }
  }

  #drop(accountId: string, summary: string): void {
    this.#close(accountId, { status: 'dropped', summary }, 'cancelling the sign-in work failed');
  }

  #close(accountId: string, ending: FinishInput, failure: string): void {
    const { tasks, kv, clock, log } = this.services;
    const close = () => {
      const work = this.openWork(accountId);
      if (!work) return;
      tasks.finish(work.id, ending, systemId);
      kv.set(namespace, accountId, { times: this.#record(accountId).times }, clock.now());
    };
    guarded(log, failure, close, { accountId });
  }

  #record(accountId: string): ReloginRecord {
    return this.services.kv.get<ReloginRecord>(namespace, accountId) ?? { times: [] };
  }
}

function reloginAgent(agents: Agent[]): Agent | undefined {
  const awake = agents.filter(({ status }) => status !== 'paused');
  const leads = awake.filter((agent) => isManager(agent, agents));
  return (
    leads.find(({ managerId }) => !managerId) ?? leads[0] ?? awake.find(({ mode }) => mode === 'computer') ?? awake[0]
  );
}
