import { humanId } from '../../../../common/ids.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { askChoice } from '../../controls/layers/ask.ts';
import { runOrNotify, showToast, undoMs } from '../../controls/notices/toasts.ts';
import { ownAgentList } from '../../data/company-pcs.ts';
import { allAgentsById, authorName } from '../../data/organisation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { teamMembers, visiblePeople } from '../team-lists.ts';
import { byName } from '../tree/agent-entries.ts';
import type { ReportsToDrop } from '../tree/reports-to-drop.ts';
import { reportsToDrop } from '../tree/reports-to-drop.ts';
import { putAgent } from './change-agent.ts';

/** Its row may be out of sight then, in a folded branch. */
export async function moveAgent({ agentId: id, managerId }: ReportsToDrop): Promise<void> {
  const before = allAgentsById.peek().get(id)?.managerId ?? null;
  const moved = await runOrNotify(
    () => rpc.call('agents.update', { id, patch: { managerId } }).then(putAgent),
    'Could not change who it reports to',
  );
  if (!moved) return;
  const undo = { label: 'Undo', run: () => moveAgent({ agentId: id, managerId: before }) };
  showToast({ title: `${moved.name} reports to ${authorName(managerId ?? humanId)} now`, action: undo }, undoMs);
}

/** What dragging does, for keys and fingers: it offers every row that the agent could be dropped on. */
export async function chooseManager(agent: Agent): Promise<void> {
  const dropOn = (id: string) => reportsToDrop(agent.id, id, teamMembers());
  const choices = [
    ...visiblePeople.value.map(({ id, name, title }) => ({ value: id, label: name, hint: title })),
    ...ownAgentList.value.toSorted(byName).map(({ id, name, role }) => ({ value: id, label: name, hint: role })),
  ].filter(({ value }) => dropOn(value));
  const title = `Move ${agent.name} under`;
  if (choices.length === 0) return showToast({ title: `There is nobody else that ${agent.name} could report to` });
  const chosen = await askChoice({ title, choices, value: choices[0]?.value, confirmLabel: 'Move' });
  const drop = chosen && dropOn(chosen);
  if (!drop) return;
  await moveAgent(drop);
  // The row is drawn anew, perhaps in a folded branch; the page of an agent unfolds the way to it.
  goTo.agent(agent.id);
}
