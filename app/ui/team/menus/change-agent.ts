import { successorOf } from '../../../../common/org/stand-ins.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Schedule } from '../../../../common/records/schedule.ts';
import { holderOf, isOpenTask } from '../../../../common/tasks/task-state.ts';
import { listText, presentTexts } from '../../../../common/text/present-texts.ts';
import { confirmDialog, confirmWithChecks } from '../../controls/layers/ask.ts';
import { runOrNotify, showToast } from '../../controls/notices/toasts.ts';
import { scheduleNames, scheduleState } from '../../conversation/schedules/schedule-lists.ts';
import { saveStoredFile } from '../../data/files/save-stored-file.ts';
import { activeAgentList, agentList, allAgentsById } from '../../data/organisation.ts';
import { upsertInList } from '../../data/record-lists.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { leavePageOf } from '../team-selection.ts';

export function putAgent(agent: Agent): Agent {
  upsertInList(agentList, agent);
  return agent;
}

export async function setAgentPaused({ id }: Agent, paused: boolean): Promise<void> {
  await runOrNotify(
    () => rpc.call('agents.update', { id, patch: { status: paused ? 'paused' : 'idle' } }).then(putAgent),
    paused ? 'Could not pause' : 'Could not resume',
  );
}

/** Into one file for another company. */
export async function exportAgent({ id, name }: Agent): Promise<void> {
  const along = await confirmWithChecks({
    title: `Export ${name}?`,
    body: 'The file has its role, instructions and skills, for another company.',
    checks: [
      {
        value: 'lines',
        label: 'Your own lines to it',
        hint: 'What you told this agent alone, also in its instructions',
      },
      { value: 'notes', label: 'What it has noted', hint: 'About you, your company and its work' },
    ],
    confirmLabel: 'Export',
  });
  if (!along) return;
  await runOrNotify(async () => {
    const choice = { includeLines: along.includes('lines'), includeKnowledge: along.includes('notes') };
    const file = await rpc.call('agents.export', { id, ...choice });
    await saveStoredFile(file);
    if (file.note || !isPcWindow) showToast({ title: 'Exported', body: file.note ?? file.name });
  }, 'Could not export');
}

export async function archiveAgent(agent: Agent): Promise<void> {
  const list = () => rpc.call('schedules.list', { ownerId: agent.id, all: true });
  const planned = canCall('schedules.list') ? await runOrNotify(list, 'Could not read what it has planned') : [];
  const apps = canCall('apps.list')
    ? await runOrNotify(() => rpc.call('apps.list'), 'Could not read whose mail it gets')
    : [];
  const mailboxes = (apps ?? []).flatMap(({ newMailWakes, name }) => (newMailWakes === agent.id ? name : []));
  const sure = await confirmDialog({
    title: `Archive ${agent.name}?`,
    body: 'Its reports move up to its manager. Chats and history stay readable.',
    note: archivingText(agent, planned ?? [], mailboxes, activeAgentList.value),
    confirmLabel: 'Archive',
    danger: true,
  });
  if (!sure) return;
  await runOrNotify(async () => {
    await rpc.call('agents.archive', { id: agent.id });
    putAgent({ ...(allAgentsById.value.get(agent.id) ?? agent), archivedAt: Date.now() });
    leavePageOf(agent.id);
  }, 'Could not archive');
}

export async function restoreAgent({ id, name }: Agent): Promise<void> {
  const back = await runOrNotify(() => rpc.call('agents.restore', { id }).then(putAgent), 'Could not restore');
  if (back && back.name !== name)
    showToast({ title: `${name} is now called ${back.name}`, body: 'Its name was taken.' });
}

/** What becomes of an agent's open work, of what it has planned, and of its mailboxes, once it is archived. */
function archivingText(
  agent: Agent,
  planned: readonly Schedule[],
  mailboxes: readonly string[],
  team: readonly Agent[],
): string | undefined {
  const coming = planned.filter((schedule) => schedule.ownerId === agent.id && scheduleState(schedule) !== 'ended');
  const [notes, lines] = (['reminder', 'message'] as const).map((of) => coming.filter(({ kind }) => kind === of));
  const successor = successorOf(
    team.filter(({ ofCompany }) => !ofCompany),
    agent,
  );
  const taken = successor
    ? `${successor.name} takes over its tasks, with its routines and reminders:`
    : 'Nobody can take over its routines and reminders, so they rest until you restore it:';
  const holdsWork = taskRecords.list.peek().some((task) => isOpenTask(task) && holderOf(task) === agent.id);
  const whom = team.some(({ id }) => id !== agent.id) ? 'another of your agents' : 'nobody';
  const texts = [
    holdsWork && !successor && 'Its open tasks wait for you.',
    holdsWork && successor && !notes?.length && `${successor.name} takes over its open tasks.`,
    notes?.length ? `${taken} ${scheduleNames(notes)}.` : '',
    lines?.length ? `Until you restore it, it does not send: ${scheduleNames(lines)}.` : '',
    mailboxes.length > 0 && `New mail in ${listText(mailboxes)} then wakes ${whom} (Settings › Apps).`,
  ];
  return presentTexts(texts).join(' ') || undefined;
}
