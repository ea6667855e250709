import { Centered, EmptyState } from '../../controls/empty-state.tsx';
import { Page } from '../../controls/layout/page.tsx';
import { Spinner } from '../../controls/spinner.tsx';
import { MemberChats } from '../../conversation/new-chat/member-chats.tsx';
import { storeLoaded } from '../../data/load/store-state.ts';
import { agentRecords } from '../../data/organisation.ts';
import { FrameHeader } from '../../frame/header/frame-header.tsx';
import { canStartChats } from '../../frame/overlays/overlays.ts';
import { agentMenu } from '../menus/agent-menu.ts';
import { phoneBackButton } from '../phone-back-button.ts';
import { AgentProfile } from '../profile/agent-profile.tsx';
import { TitleMenu } from '../title-menu.tsx';

export function AgentView({ agentId }: { agentId: string }) {
  const agent = agentRecords.get(agentId);
  const title = agent && <TitleMenu name={agent.name} sections={() => agentMenu(agent)} />;
  return (
    <>
      <FrameHeader lead={phoneBackButton()} title={title} />
      {agent ? (
        <Page>
          <AgentProfile agent={agent} readOnly={agent.archivedAt !== undefined} />
          <MemberChats memberId={agentId} canStart={agent.archivedAt === undefined && canStartChats()} />
        </Page>
      ) : (
        <Centered>{storeLoaded.value ? <EmptyState>This agent no longer exists.</EmptyState> : <Spinner />}</Centered>
      )}
    </>
  );
}
