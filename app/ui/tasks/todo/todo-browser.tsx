import { effect, signal } from '@preact/signals';
import type { Task } from '../../../../common/records/task.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { lazyView } from '../../controls/lazy.tsx';
import { openBrowserList } from '../../data/lists.ts';
import { activeAgentsById } from '../../data/organisation.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isAllowed } from '../../foundation/link/session.ts';
import { handBackBrowser } from '../../live/remote/hand-back.ts';
import { pageSeat } from '../../live/remote/page-seat.ts';
import './todo-browser.css';

const LazyBrowser = lazyView(async () => (await import('../../pane/browsers/agent-browser-view.tsx')).AgentBrowserView);

const browsingModes = ['browser', 'social'];

/** The browsers that the person took over for a to-do: the agent's id by the task's. */
const heldBrowsers = signal<ReadonlyMap<string, string>>(new Map());

// The answer itself wakes the agent.
effect(() => {
  const held = [...heldBrowsers.value];
  const open = held.filter(([taskId]) => {
    const task = taskRecords.get(taskId);
    return !task || isOpenTask(task);
  });
  if (open.length === held.length) return;
  heldBrowsers.value = new Map(open);
  for (const entry of held) {
    if (!open.includes(entry)) handBackBrowser(entry[1], false).catch(() => {});
  }
});

/** For what the person is to do in the agent's own browser, such as a sign-in. */
export function TodoBrowser({ task }: { task: Task }) {
  const asks = task.widget?.type === 'confirm' && isOpenTask(task) && isAllowed('browser.list');
  const isBrowsing = openBrowserList.use(asks).some(({ agentId }) => agentId === task.createdBy);
  const agent = activeAgentsById.value.get(task.createdBy);
  const [busy, run] = useBusyAction();
  if (!asks || !agent || !(isBrowsing || browsingModes.includes(agent.mode))) return null;
  const url = pageOf(task);
  if (heldBrowsers.value.has(task.id))
    return (
      <div class="todo-browser">
        <LazyBrowser agentId={agent.id} openAt={url} />
      </div>
    );
  return (
    <div>
      <Button
        icon="app-window"
        busy={busy}
        title="Use the agent's own browser here – it waits until you hand it back"
        onClick={() => run(() => holdBrowser(task, url), 'Could not open the browser')}
      >
        Open browser
      </Button>
    </div>
  );
}

function pageOf({ widget }: Task): string {
  const url = widget?.url;
  return typeof url === 'string' && /^https?:\/\/\S+$/i.test(url) ? url : 'about:blank';
}

async function holdBrowser(task: Task, url: string): Promise<void> {
  const agentId = task.createdBy;
  await rpc.call('browser.takeover', { agentId, on: true, url, seat: pageSeat });
  heldBrowsers.value = new Map([...heldBrowsers.peek(), [task.id, agentId]]);
}
