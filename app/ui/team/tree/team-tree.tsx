import './team-splits.css';
import { computed, useComputed } from '@preact/signals';
import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import type { Space } from '../../../../common/records/space.ts';
import type { SplitGroupView, SplitPartView } from '../../../../common/records/split.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { Icon } from '../../controls/icon.tsx';
import { ListHeading } from '../../controls/layout/list-row.tsx';
import { memo } from '../../controls/memo.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { isSplitGroupActive } from '../../data/splits/split.ts';
import { splitPartLabel } from '../../data/splits/split-part-label.ts';
import { splitDuration, splitProgressText } from '../../data/splits/split-texts.ts';
import { splitsCache } from '../../data/splits/splits-cache.ts';
import { pageNow } from '../../foundation/minute-clock.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { splitPartMenu } from '../../splits/split-menu.ts';
import { SplitStatusIcon } from '../../splits/split-status.tsx';
import type { PersonNode } from '../people-tree.ts';
import { openSpaces, teamTree } from '../team-lists.ts';
import { selectedSplitId } from '../team-selection.ts';
import { type AgentEntry, groupBySpace, teamSize } from './agent-entries.ts';
import { TeamAgentRow, TeamPersonRow } from './member-rows.tsx';
import type { TeamFolds } from './team-folds.ts';

const recentGroups = computed(() => {
  const byAgent = new Map<string, SplitGroupView[]>();
  for (const group of splitsCache.value.values()) {
    const { agentId, splits, endedAt, gatheredAt, createdAt } = group;
    const groups = byAgent.get(agentId) ?? [];
    const recent = isSplitGroupActive(group) || pageNow() - (endedAt ?? gatheredAt ?? createdAt) < 6 * hourMs;
    if (recent && splits.length > 0 && groups.length < 4) byAgent.set(agentId, [...groups, group]);
  }
  return byAgent;
});

interface BranchProps<Entry> {
  entry: Entry;
  depth: number;
  folds: TeamFolds;
}

export const TeamTree = memo(function TeamTree({ folds }: { folds: TeamFolds }) {
  const { people, agents } = teamTree.value;
  const groups = groupBySpace(agents, openSpaces.value);
  const headed = people.length > 0 || groups.length > 1;
  return (
    <>
      {people.length > 0 && (
        <section>
          <ListHeading>People</ListHeading>
          {people.map((entry) => (
            <TeamPersonBranch key={entry.person.id} entry={entry} depth={0} folds={folds} />
          ))}
        </section>
      )}
      {groups.map(({ space, entries }) => (
        <section key={space?.id ?? ''}>
          {(space || headed) && <ListHeading>{space?.name ?? 'Agents'}</ListHeading>}
          {entries.map((entry) => (
            <TeamAgentBranch key={entry.id} entry={entry} depth={0} folds={folds} inSpace={space} />
          ))}
        </section>
      ))}
    </>
  );
});

function TeamPersonBranch({ entry, depth, folds }: BranchProps<PersonNode<AgentEntry>>) {
  const { person, people, agents } = entry;
  const reports = personReportTotal(entry);
  return (
    <>
      <TeamPersonRow person={person} depth={depth} reports={reports} folds={reports > 0 ? folds : undefined} />
      {reports > 0 && folds.isOpen(person.id) && (
        <Reports name={person.name}>
          {people.map((below) => (
            <TeamPersonBranch key={below.person.id} entry={below} depth={depth + 1} folds={folds} />
          ))}
          {agents.map((below) => (
            <TeamAgentBranch key={below.id} entry={below} depth={depth + 1} folds={folds} />
          ))}
        </Reports>
      )}
    </>
  );
}

/** A row names its space only where that is not the space it stands in. */
function TeamAgentBranch({ entry, depth, folds, inSpace }: BranchProps<AgentEntry> & { inSpace?: Space }) {
  const { id, name, spaceId = '', reports } = entry;
  const space = openSpaces.value.get(spaceId) ?? inSpace;
  const leads = reports.length > 0;
  const splits = useComputed(() => recentSplitGroups(id).length > 0).value;
  const open = (leads || splits) && folds.isOpen(id);
  return (
    <>
      <TeamAgentRow
        id={id}
        depth={depth}
        folds={leads || splits ? folds : undefined}
        below={splits ? (leads ? 'reports and splits' : 'splits') : undefined}
        spaceLabel={space === inSpace ? undefined : space?.name}
      />
      {leads &&
        (open ? (
          <Reports name={name}>
            {reports.map((below) => (
              <TeamAgentBranch key={below.id} entry={below} depth={depth + 1} folds={folds} inSpace={space} />
            ))}
          </Reports>
        ) : (
          // The row's caret does the same, and keeps the focus when this button goes.
          <button
            type="button"
            class="team-toggle size"
            tabIndex={-1}
            style={{ '--depth': depth + 1 }}
            onClick={() => folds.toggle(id)}
          >
            <Icon name="caret-right" size={12} />
            <span class="ellipsis">{`${teamSize(entry)} in ${name}'s team`}</span>
          </button>
        ))}
      {splits && open && <TeamSplits agentId={id} depth={depth + 1} />}
    </>
  );
}

function Reports({ name, children }: { name: string; children: ComponentChildren }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's controls.
    <div role="group" aria-label={`Reports of ${name}`}>
      {children}
    </div>
  );
}

function personReportTotal({ people, agents }: PersonNode<AgentEntry>): number {
  return [...people.map(personReportTotal), ...agents.map(teamSize)].reduce((sum, below) => sum + 1 + below, 0);
}

/** An agent's split work under its row, the newest at the bottom. */
function TeamSplits({ agentId, depth }: { agentId: string; depth: number }) {
  const list = useRef<HTMLDivElement>(null);
  const active = selectedSplitId.value;
  useLayoutEffect(() => list.current?.scrollTo(0, list.current.scrollHeight), []);
  useLayoutEffect(() => list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' }), [active]);
  return (
    <div class="team-splits" ref={list} style={{ '--depth': depth }}>
      {recentSplitGroups(agentId)
        .toReversed()
        .map((group) => (
          // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's controls.
          <div key={group.id} role="group" aria-label={`${group.goal} · ${splitProgressText(group)}`}>
            <small class="ellipsis" title={group.goal}>
              {group.goal}
            </small>
            {group.splits.map((part) => (
              <TeamSplitRow key={part.id} part={part} active={part.id === active} />
            ))}
          </div>
        ))}
    </div>
  );
}

/** The agent's groups at work, and those that ended lately; the newest first. */
function recentSplitGroups(agentId: string): readonly SplitGroupView[] {
  return recentGroups.value.get(agentId) ?? [];
}

function TeamSplitRow({ part, active }: { part: SplitPartView; active: boolean }) {
  return (
    <button
      type="button"
      class="touch-target"
      title={part.title}
      aria-current={active ? 'page' : undefined}
      onClick={() => goTo.split(part.agentId, part.id)}
      {...useContextMenu(() => splitPartMenu(part))}
    >
      <SplitStatusIcon status={part.status} />
      <span class="grow ellipsis">{splitPartLabel(part)}</span>
      <small>{splitDuration(part)}</small>
    </button>
  );
}
