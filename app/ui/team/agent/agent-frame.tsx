import type { ComponentChildren, Ref } from 'preact';
import type { Agent } from '../../../../common/records/agent.ts';
import { Centered, EmptyState } from '../../controls/empty-state.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { holdPageHeight } from '../../controls/layout/hold-page-height.ts';
import { Page } from '../../controls/layout/page.tsx';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { storeLoaded } from '../../data/load/store-state.ts';
import { agentRecords } from '../../data/organisation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { canCall } from '../../foundation/link/session.ts';
import type { Cell } from '../../frame/header/cells.ts';
import { FrameHeader } from '../../frame/header/frame-header.tsx';
import { agentMenu } from '../menus/agent-menu.ts';
import { TitleMenu } from '../title-menu.tsx';

interface AgentFrameProps {
  agentId: string;
  lead: Cell | undefined;
  title(name: string): string;
  /** Of what the page shows, when that is not the agent itself. */
  menu?(): MenuSection[];
  children(agent: Agent): ComponentChildren;
}

/** What an agent's pages share: the header with its menu, and the wait for its record. */
export function AgentFrame({ agentId, lead, title, menu, children }: AgentFrameProps) {
  const { agent, missing } = useAgent(agentId);
  return (
    <>
      <FrameHeader
        lead={lead}
        title={agent && <TitleMenu name={title(agent.name)} sections={menu ?? (() => agentMenu(agent))} />}
      />
      {agent ? (
        children(agent)
      ) : (
        <Centered>{missing ? <EmptyState>This agent no longer exists.</EmptyState> : <Spinner />}</Centered>
      )}
    </>
  );
}

interface AgentColumnProps {
  agent: Agent;
  menu?(): MenuSection[];
  class?: string;
  scroller?: Ref<HTMLDivElement>;
  children: ComponentChildren;
}

export function AgentColumn({ agent, menu: builder, class: extra, scroller, children }: AgentColumnProps) {
  const menu = useContextMenu(() => builder?.() ?? agentMenu(agent));

  function onClickCapture(event: MouseEvent & { currentTarget: HTMLElement }): void {
    holdPageHeight.onClickCapture(event);
    menu.onClickCapture(event);
  }

  return (
    <Page class={extra} scroller={{ ...menu, ...holdPageHeight, onClickCapture, ref: scroller }}>
      {children}
    </Page>
  );
}

/** The store's record, or else the runtime's: the address of a new agent may be ahead of the store. */
function useAgent(id: string): { agent?: Agent; missing: boolean } {
  const stored = agentRecords.get(id);
  const asks = !stored && storeLoaded.value && rpc.isOpen;
  const { data } = useLoad(async () => (asks ? readAgent(id) : undefined), [id, asks]);
  return { agent: stored ?? data ?? undefined, missing: data === null };
}

async function readAgent(id: string): Promise<Agent | null> {
  try {
    return canCall('agents.get') ? await rpc.call('agents.get', { id }) : null;
  } catch (error) {
    if (failedWith(error, 'not_found', 'bad_request')) return null;
    throw error;
  }
}
