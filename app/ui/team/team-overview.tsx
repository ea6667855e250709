import { isAgentPaused } from '../../../common/org/is-agent-paused.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { AppMark } from '../controls/app-mark.tsx';
import { Centered, EmptyState } from '../controls/empty-state.tsx';
import { Page } from '../controls/layout/page.tsx';
import { agentStatusSummary } from '../data/agent-status.ts';
import { storeLoaded } from '../data/load/store-state.ts';
import { activeAgentList, agentOpenWork, allAgentsById, liveRuns } from '../data/organisation.ts';
import { sidebarOpen } from '../frame/desktop/frame-layout.ts';
import { TeamNav } from './tree/team-nav.tsx';
import './team-overview.css';

/** The team itself stands in the sidebar, or here while that is closed. */
export function TeamOverview() {
  return sidebarOpen.value ? (
    <Centered>
      <AppMark size={40} />
      <EmptyState>Choose somebody to see their work.</EmptyState>
      <Headline />
    </Centered>
  ) : (
    <Page class="team-overview">
      <Headline />
      <TeamNav />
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
  const paused = resting.filter(isAgentPaused).length;
  const waiting = agentOpenWork.value.flatMap(({ agentId }) => allAgentsById.value.get(agentId) ?? []);
  return presentTexts([
    countOf(agents.length, 'agent'),
    `${agents.length - resting.length} working`,
    paused > 0 && `${paused} paused`,
    agentStatusSummary(waiting),
  ]).join(' · ');
}
