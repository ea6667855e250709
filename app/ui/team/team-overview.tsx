import type { Agent } from '../../../common/records/agent.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { ListRow } from '../controls/layout/list-row.tsx';
import { Page } from '../controls/layout/page.tsx';
import { memo } from '../controls/memo.ts';
import type { AgentStatus } from '../data/agent-status.ts';
import { agentStatus, agentStatusSummary } from '../data/agent-status.ts';
import { storeLoaded } from '../data/load/store-state.ts';
import { activeAgentList, agentOpenWork, agentRecords, allAgentsById, liveRuns } from '../data/organisation.ts';
import { goTo } from '../foundation/routes/router.ts';
import { sidebarOpen } from '../frame/desktop/frame-layout.ts';
import { SomeRows } from '../tasks/some-rows.tsx';
import { AgentStatusAvatar } from './agent-status-avatar.tsx';
import { AiTag } from './ai-tag.tsx';
import { AgentStatusLine } from './profile/agent-status-line.tsx';
import { byName } from './tree/agent-entries.ts';
import { TeamNav } from './tree/team-nav.tsx';
import './team-overview.css';

export function TeamOverview() {
  return (
    <Page class="team-overview">
      <Headline />
      {sidebarOpen.value ? <AgentsNow /> : <TeamNav />}
    </Page>
  );
}

function Headline() {
  return storeLoaded.value ? <p class="muted">{teamHeadline(activeAgentList.value)}</p> : null;
}

/** "5 agents · 2 working · 1 paused · 1 stuck" */
function teamHeadline(agents: readonly Agent[]): string {
  const working = new Set(liveRuns.value.map(({ agentId }) => agentId));
  const resting = agents.filter(({ id }) => !working.has(id));
  const paused = resting.filter(({ status }) => status === 'paused').length;
  const waiting = agentOpenWork.value.flatMap(({ agentId }) => allAgentsById.value.get(agentId) ?? []);
  return presentTexts([
    countOf(agents.length, 'agent'),
    `${agents.length - resting.length} working`,
    paused > 0 && `${paused} paused`,
    agentStatusSummary(waiting),
  ]).join(' · ');
}

const mostUrgentFirst: AgentStatus['key'][] = ['working', 'stuck', 'open', 'paused', 'idle'];

/** Beside the tree, which tells who reports to whom: what everybody does. */
function AgentsNow() {
  const agents = activeAgentList.value
    .map((agent) => ({ id: agent.id, name: agent.name, rank: mostUrgentFirst.indexOf(agentStatus(agent).key) }))
    .sort((a, b) => a.rank - b.rank || byName(a, b));
  return (
    <div class="flush">
      <SomeRows ids={agents.map(({ id }) => id)} Row={AgentNow} />
    </div>
  );
}

const AgentNow = memo(({ id }: { id: string }) => {
  const agent = agentRecords.get(id);
  if (!agent) return null;
  return (
    <ListRow
      lead={<AgentStatusAvatar agent={agent} size={32} />}
      label={
        <>
          <span dir="auto">{agent.name}</span> <AiTag />
        </>
      }
      hint={<AgentStatusLine agent={agent} />}
      onClick={() => goTo.agent(id)}
    >
      <span class="count ellipsis">{agent.role}</span>
    </ListRow>
  );
});
