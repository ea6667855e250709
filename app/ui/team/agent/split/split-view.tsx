import { useEffect } from 'preact/hooks';
import type { Agent } from '../../../../../common/records/agent.ts';
import { EmptyState } from '../../../controls/empty-state.tsx';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { Spinner } from '../../../controls/spinner.tsx';
import { splitPartOf } from '../../../data/splits/split-texts.ts';
import { findSplit, upsertSplits } from '../../../data/splits/splits-cache.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { failedWith } from '../../../foundation/link/rpc-error.ts';
import { goTo } from '../../../foundation/routes/router.ts';
import { backButton } from '../../../frame/header/cells.ts';
import { watchAgentRuns } from '../../../runs/watch-agent-runs.ts';
import { splitPartMenu } from '../../../splits/split-menu.ts';
import { AgentColumn, AgentFrame } from '../agent-frame.tsx';
import { SplitDetails } from './split-details.tsx';

/** One part of an agent's split work. */
export function SplitView({ agentId, splitId }: { agentId: string; splitId: string }) {
  const part = findSplit(splitId)?.split;
  const menu = part && (() => splitPartMenu(part));
  return (
    <AgentFrame
      agentId={agentId}
      lead={backButton(() => goTo.agent(agentId))}
      title={(name) => (part ? `${name} · ${splitPartOf(part)}` : name)}
      menu={menu}
    >
      {(agent) => (
        <AgentColumn agent={agent} menu={menu}>
          <SplitPage agent={agent} splitId={splitId} />
        </AgentColumn>
      )}
    </AgentFrame>
  );
}

function SplitPage({ agent, splitId }: { agent: Agent; splitId: string }) {
  const { error, missing } = useSplit(splitId, agent.id);
  const found = findSplit(splitId);
  if (found) return <SplitDetails key={splitId} {...found} agent={agent} />;
  if (missing) return <EmptyState>This split no longer exists.</EmptyState>;
  return error ? <p class="toned tone-error">{error}</p> : <Spinner />;
}

/** Keeps the part current in the cache. */
function useSplit(splitId: string, agentId: string): { error?: string; missing: boolean } {
  const { data, error, reload } = useLoad(async () => {
    try {
      upsertSplits([(await rpc.call('splits.get', { id: splitId })).group]);
      return true;
    } catch (failure) {
      if (failedWith(failure, 'not_found')) return false;
      throw failure;
    }
  }, [splitId, agentId]);
  useEffect(() => watchAgentRuns(agentId), [agentId]);
  useEffect(() => rpc.onOpen(reload), []);
  return { error, missing: data === false };
}
