import { useEffect, useMemo } from 'preact/hooks';
import type { Agent } from '../../../../../common/records/agent.ts';
import { Button } from '../../../controls/button.tsx';
import { Group } from '../../../controls/layout/group.tsx';
import { useOnThisPc } from '../../../data/company-pcs.ts';
import { isAgentWorking } from '../../../data/organisation.ts';
import { compactLayout } from '../../../foundation/layout.ts';
import { goTo } from '../../../foundation/routes/router.ts';
import { backButton } from '../../../frame/header/cells.ts';
import { answersOpenContext } from '../../../runs/steps/item-step.tsx';
import { useFollowBottom } from '../../../runs/use-follow-bottom.ts';
import { WithSplits } from '../../../splits/with-splits.tsx';
import { AgentColumn, AgentFrame } from '../agent-frame.tsx';
import { ActivityLog } from './activity-log.tsx';
import { AgentLog } from './agent-log.ts';
import { WorkNow } from './work-now.tsx';
import { WorkTasks } from './work-tasks.tsx';
import './work-view.css';

export function WorkView({ agentId }: { agentId: string }) {
  return (
    <AgentFrame agentId={agentId} lead={backButton(() => goTo.agent(agentId))} title={(name) => `${name} · Work`}>
      {(agent) => <WorkColumn agent={agent} />}
    </AgentFrame>
  );
}

function WorkColumn({ agent }: { agent: Agent }) {
  const log = useMemo(() => new AgentLog(agent.id), [agent.id]);
  useEffect(() => log.start(), [log]);
  const { scroller, away, toBottom, letGo } = useFollowBottom(false);
  const onThisPc = useOnThisPc();

  function jumpTo(runId: string): void {
    letGo();
    const turn = document.getElementById(`turn-${runId}`);
    turn?.scrollIntoView({ block: 'start' });
    turn?.focus({ preventScroll: true });
  }

  return (
    <>
      <AgentColumn agent={agent} class="work-view" scroller={scroller}>
        <WorkNow agentId={agent.id} log={log} onThisPc={onThisPc} onJump={jumpTo} />
        <WorkTasks agentId={agent.id} />
        <Group label="Activity log" title={`Activity log${onThisPc}`}>
          <answersOpenContext.Provider value={!compactLayout.value}>
            <WithSplits lanes={!compactLayout.value}>
              <ActivityLog log={log} onThisPc={onThisPc} />
            </WithSplits>
          </answersOpenContext.Provider>
        </Group>
      </AgentColumn>
      {away && <JumpToNow agentId={agent.id} onJump={toBottom} />}
    </>
  );
}

function JumpToNow({ agentId, onJump }: { agentId: string; onJump(): void }) {
  if (!isAgentWorking(agentId)) return null;
  return (
    <div class="jump-to-now">
      <Button icon="arrow-down" onClick={onJump}>
        Jump to now
      </Button>
    </div>
  );
}
