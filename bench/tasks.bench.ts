// Work in a large company: 10,000 open tasks, 2,000 schedules. Every call goes through its method, without a socket.
import type { Services } from '../runtime/services.ts';
import { callMethod } from '../tests/support/call-method.ts';
import { medianTime, report } from './measure.ts';
import { fillWithWork } from './much-work.ts';
import { reportWatchdog } from './watchdog-figures.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const runs = 201;

export function run(): Promise<void> {
  return withFolder((data) => withServices(data, measure));
}

async function measure(services: Services): Promise<void> {
  fillWithWork(services);
  services.scheduler.start();
  const figure = async (label: string, work: (run: number) => unknown) => ({
    label,
    value: await medianTime(runs, work),
  });
  const call = (method: string, params: object) => callMethod(services, method, params);
  const agentTask = (n: number) => `task_${n * 5 + 1}`;
  const to = services.agents.list()[0]!.id;

  const bare = await figure('a bare update', (n) =>
    services.db.run("UPDATE tasks SET sort = ? WHERE id = 'task_7'", [n]),
  );
  const changes: Record<string, (run: number) => unknown> = {
    'change a priority': (n) => call('tasks.update', { id: agentTask(n), patch: { priority: 1 } }),
    'rename: the room is made and gets a line': (n) =>
      call('tasks.update', { id: agentTask(n), patch: { title: 'New' } }),
    'give to another agent: line and wake': (n) => call('tasks.give', { id: agentTask(n), to }),
    'finish: line, wakes and dependents': (n) => call('tasks.finish', { id: agentTask(n) }),
    'undo the finish': (n) => call('tasks.undo', { id: agentTask(n) }),
    'create with a client id': (n) => call('tasks.create', { title: 'New', to, clientId: `c${n}` }),
  };
  for (const [label, change] of Object.entries(changes)) report('ms', await figure(label, change), bare);

  const rows = (limit: number) =>
    figure(`${limit} unsorted rows as JSON`, () =>
      JSON.stringify(services.db.all('SELECT * FROM tasks LIMIT ?', [limit])),
    );
  report('ms', await figure('the person’s to-dos, 50 of 2,000', () => call('todos.list', {})), await rows(50));
  const open = { status: ['open', 'waiting'] };
  report('ms', await figure('the task list, 200 of 10,000', () => call('tasks.list', open)), await rows(200));
  await reportWatchdog(services);
}
