import { useEffect } from 'preact/hooks';
import type { Agent } from '../../../../common/records/agent.ts';
import { Button } from '../../controls/button.tsx';
import { Callout } from '../../controls/callout.tsx';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { lazyView } from '../../controls/lazy.tsx';
import { MemberChats } from '../../conversation/new-chat/member-chats.tsx';
import { mayCall } from '../../data/may-change.ts';
import { canCall } from '../../foundation/link/session.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { canStartChats } from '../../frame/overlays/overlays.ts';
import { phoneBackButton } from '../phone-back-button.ts';
import { AgentProfile } from '../profile/agent-profile.tsx';
import { AgentColumn, AgentFrame } from './agent-frame.tsx';
import { AgentCoreSections } from './details/agent-core-sections.tsx';
import { AgentModelRow } from './details/agent-model-row.tsx';
import { AgentPromptPreview } from './details/agent-prompt-preview.tsx';
import { AgentSchedules } from './details/agent-schedules.tsx';
import { agentBrowserShown, hideAgentBrowser } from './shown-browser.ts';
import './agent-view.css';

const LazyBrowser = lazyView(async () => (await import('../../pane/browsers/agent-browser-view.tsx')).AgentBrowserView);

export function AgentView({ agentId }: { agentId: string }) {
  return (
    <AgentFrame agentId={agentId} lead={phoneBackButton()} title={(name) => name}>
      {(agent) => <AgentPage agent={agent} />}
    </AgentFrame>
  );
}

function AgentPage({ agent }: { agent: Agent }) {
  const { id } = agent;
  const archived = agent.archivedAt !== undefined;
  useEffect(() => () => hideAgentBrowser(id), [id]);
  if (agentBrowserShown.value === id) return <LazyBrowser key={id} agentId={id} />;
  return (
    <AgentColumn agent={agent} class="agent-view">
      {archived && <Callout>Archived</Callout>}
      <AgentProfile agent={agent} readOnly={archived} />
      {canCall('agents.log') && (
        <Button class="show-work" icon="list-checks" onClick={() => goTo.work(id)}>
          Show work
        </Button>
      )}
      <MemberChats memberId={id} canStart={!archived && canStartChats()} />
      <SettingsGroup label="Model" title="Model">
        <AgentModelRow agent={agent} readOnly={archived || !mayCall(agent, 'models.setPolicy')} />
      </SettingsGroup>
      {mayCall(agent, 'agents.prompt') && <AgentPromptPreview agentId={id} />}
      {!agent.ofCompany && <AgentCoreSections agent={agent} />}
      <AgentSchedules agentId={id} />
    </AgentColumn>
  );
}
