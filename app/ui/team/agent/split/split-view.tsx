import './split-details.css';
import type { ComponentChildren } from 'preact';
import { useEffect } from 'preact/hooks';
import type { Agent } from '../../../../../common/records/agent.ts';
import { runCostText } from '../../../../../common/records/run-cost.ts';
import { hasEnded, type SplitGroupView, type SplitPartView } from '../../../../../common/records/split.ts';
import { firstLine } from '../../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { EmptyState } from '../../../controls/empty-state.tsx';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { Fold } from '../../../controls/layout/fold.tsx';
import { Group } from '../../../controls/layout/group.tsx';
import { Facts } from '../../../controls/layout/table.tsx';
import { Spinner } from '../../../controls/spinner.tsx';
import { pastTime } from '../../../controls/time-texts.ts';
import { splitPartLabel } from '../../../data/splits/split-part-label.ts';
import { splitDuration, splitPartOf, tokenText } from '../../../data/splits/split-texts.ts';
import { findSplit, upsertSplits } from '../../../data/splits/splits-cache.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { failedWith } from '../../../foundation/link/rpc-error.ts';
import { goTo } from '../../../foundation/routes/router.ts';
import { backButton } from '../../../frame/header/cells.ts';
import { RunItemList } from '../../../runs/run-item-list.tsx';
import { answersOpenContext } from '../../../runs/steps/item-step.tsx';
import { useRunItems } from '../../../runs/use-run-items.ts';
import { watchAgentRuns } from '../../../runs/watch-agent-runs.ts';
import { splitPartMenu } from '../../../splits/split-menu.ts';
import { SplitStatusIcon, splitStatuses } from '../../../splits/split-status.tsx';
import { StopSplitButton } from '../../../splits/stop-split-button.tsx';
import { useModelLabel } from '../../../splits/use-model-label.ts';
import { AgentColumn, AgentFrame } from '../agent-frame.tsx';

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

interface SplitDetailsProps {
  agent: Agent;
  split: SplitPartView;
  group: SplitGroupView;
}

function SplitDetails({ agent, split, group }: SplitDetailsProps) {
  const { status, run, runs, after, error, brief, returns } = split;
  const { word, tone } = splitStatuses[status];
  const ended = hasEnded(split);
  const cost = run && presentTexts([runCostText(run), tokenText(run)]).join(' · ');
  const facts: [string, ComponentChildren][] = [
    ['Status', runs > 1 ? `${word} · attempt ${runs}` : word],
    ['Model', useModelLabel(split) || `Same as ${agent.name}`],
    ['Time', timeFact(split) ?? <span class="muted">Not started</span>],
    ['Cost', cost || <span class="muted">{ended ? 'None' : 'None yet'}</span>],
  ];
  if (after.length > 0) facts.push(['After', after.map((idx) => `#${idx}`).join(', ')]);
  facts.push(['Goal', group.goal]);
  if (error) facts.push([status === 'failed' ? 'Error' : 'Reason', <span class={`toned tone-${tone}`}>{error}</span>]);
  return (
    <div class="split-details stack">
      <header class="line">
        <SplitStatusIcon status={status} size={20} />
        <h2 class="grow">{splitPartLabel(split)}</h2>
        <StopSplitButton part={split} />
      </header>
      <Facts facts={facts} />
      <SplitBrief brief={brief} returns={returns} />
      <Group label="Steps" title="Steps">
        {run ? (
          <SplitSteps runId={run.id} agentId={agent.id} live={status === 'running'} />
        ) : (
          <EmptyState>{word}</EmptyState>
        )}
      </Group>
    </div>
  );
}

function timeFact(split: SplitPartView): string | undefined {
  const startedAt = split.startedAt ?? split.run?.startedAt;
  return splitDuration(split) || (startedAt === undefined ? undefined : `Started ${pastTime(startedAt)}`);
}

/** Closed, it shows how the brief begins. */
function SplitBrief({ brief, returns }: Pick<SplitPartView, 'brief' | 'returns'>) {
  return (
    <Fold
      label={
        <>
          Brief <span class="begin ellipsis">{firstLine(brief.trim())}</span>
        </>
      }
    >
      <p>{brief}</p>
      {returns && (
        <>
          <b>Returns</b>
          <p>{returns}</p>
        </>
      )}
    </Fold>
  );
}

function SplitSteps({ runId, agentId, live }: { runId: string; agentId: string; live: boolean }) {
  const { steps, error } = useRunItems(runId, agentId, live);
  if (error) return <p class="toned tone-error">{error}</p>;
  if (!steps) return <Spinner size={14} />;
  if (steps.chunks.value.length === 0) return <EmptyState>{live ? 'No steps yet.' : 'No steps recorded'}</EmptyState>;
  return (
    // The last answer is what the part brought back.
    <answersOpenContext.Provider value>
      <RunItemList steps={steps} live={live} />
    </answersOpenContext.Provider>
  );
}
