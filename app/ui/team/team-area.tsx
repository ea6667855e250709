import { isAgentPaused } from '../../../common/org/is-agent-paused.ts';
import './team-overview.css';
import type { Agent } from '../../../common/records/agent.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { AppMark } from '../controls/app-mark.tsx';
import { Centered, EmptyState } from '../controls/empty-state.tsx';
import { Page } from '../controls/layout/page.tsx';
import { lazyView } from '../controls/lazy.tsx';
import { agentStatusSummary } from '../data/agent-status.ts';
import { storeLoaded } from '../data/load/store-state.ts';
import { activeAgentList, agentOpenWork, allAgentsById, liveRuns } from '../data/organisation.ts';
import { canCall, isAllowed } from '../foundation/link/session.ts';
import type { Route } from '../foundation/routes/route.ts';
import { sidebarOpen } from '../frame/desktop/frame-layout.ts';
import type { HeaderProps } from '../frame/header/frame-header.tsx';
import type { Area, View } from '../frame/views/view.ts';
import { AgentView } from './agent/agent-view.tsx';
import { AddPersonView } from './people/add-person-view.tsx';
import { PersonView } from './people/person-view.tsx';
import { teamHeader } from './team-header.ts';
import { TeamNav } from './tree/team-nav.tsx';

const LazyWork = lazyView(async () => (await import('./agent/work/work-view.tsx')).WorkView);
const LazySplit = lazyView(async () => (await import('./agent/split/split-view.tsx')).SplitView);
const LazyPrompt = lazyView(async () => (await import('./agent/prompt/prompt-view.tsx')).PromptView);

export const area: Area = {
  sidebar: () => ({ key: 'team', body: <TeamNav />, header: teamHeader }),
  main: (route) => teamView(route) ?? { key: 'team', body: <TeamOverview />, header: overviewHeader },
  phone(route) {
    const page = teamView(route);
    if (page) return { ...page, pushed: true };
    // On a phone, "Add" stands in the list.
    return { key: 'team', body: <TeamNav />, header: () => ({ search: teamHeader().search }) };
  },
};

/** The page that the address names. Each draws its own header. */
function teamView(route: Route): View | undefined {
  if (route.view !== 'team') return undefined;
  const { agentId, personId, splitId } = route;
  if (route.addPerson) return { key: 'person-new', body: <AddPersonView /> };
  if (personId) return { key: `person:${personId}`, body: <PersonView personId={personId} /> };
  if (!agentId) return undefined;
  if (splitId && canCall('splits.get'))
    return { key: `split:${splitId}`, body: <LazySplit agentId={agentId} splitId={splitId} /> };
  if (route.work && canCall('agents.log')) return { key: `work:${agentId}`, body: <LazyWork agentId={agentId} /> };
  if (route.prompt && isAllowed('agents.prompt'))
    return { key: `prompt:${agentId}`, body: <LazyPrompt agentId={agentId} /> };
  return { key: `agent:${agentId}`, body: <AgentView agentId={agentId} /> };
}

function overviewHeader(): HeaderProps {
  return sidebarOpen.value ? { title: 'Team' } : teamHeader();
}

/** The team itself stands in the sidebar, or here while that is closed. */
function TeamOverview() {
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
