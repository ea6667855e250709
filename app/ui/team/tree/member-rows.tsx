import { useComputed } from '@preact/signals';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Person } from '../../../../common/records/person.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { Icon } from '../../controls/icon.tsx';
import { memo } from '../../controls/memo.ts';
import { relativeTime } from '../../controls/time-texts.ts';
import { agentStatus } from '../../data/agent-status.ts';
import { agentRecords, isAgentWorking, mainRunOf, splitRunCount } from '../../data/organisation.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { AgentStatusAvatar } from '../agent-status-avatar.tsx';
import { AiTag } from '../ai-tag.tsx';
import { agentMenu } from '../menus/agent-menu.ts';
import { personMenu } from '../menus/person-menu.ts';
import { listedPlace } from '../named-place.ts';
import { personLine } from '../people/person-texts.ts';
import { selectedAgentId, selectedPersonId, selectedSplitId } from '../team-selection.ts';
import type { RowPlace } from './team-row.tsx';
import { TeamRow } from './team-row.tsx';

export const TeamAgentRow = memo(function TeamAgentRow({
  id,
  spaceLabel,
  ...place
}: RowPlace & { id: string; spaceLabel?: string }) {
  const agent = agentRecords.get(id);
  // An open branch shows the parts of split work, and which of them is selected.
  const open = place.folds?.isOpen(id);
  const selected = useComputed(() => selectedAgentId.value === id).value && !(open && selectedSplitId.value);
  const splits = open ? 0 : splitRunCount(id);
  if (!agent) return null;
  const pc = listedPlace(agent);
  const { archivedAt } = agent;
  return (
    <TeamRow
      {...place}
      id={id}
      name={agent.name}
      avatar={<AgentStatusAvatar agent={agent} />}
      tag={!archivedAt && <AiTag />}
      line={
        archivedAt
          ? `Archived ${relativeTime(archivedAt)}`
          : presentTexts([spaceLabel, pc && `on ${pc.name}`, agentSubtitle(agent)]).join(' · ')
      }
      selected={selected}
      movable={!archivedAt}
      menu={() => agentMenu(agent)}
      onOpen={() => goTo.agent(id)}
    >
      {splits > 0 && (
        <small class="split-count" title={`${countOf(splits, 'split')} running`}>
          <Icon name="git-branch" size={14} /> {splits}
        </small>
      )}
    </TeamRow>
  );
});

export function TeamPersonRow({ person, reports = 0, ...place }: RowPlace & { person: Person; reports?: number }) {
  const { id } = person;
  return (
    <TeamRow
      {...place}
      id={id}
      name={person.name}
      avatar={<AgentAvatar agentId={id} size={30} />}
      line={personLine(person)}
      selected={selectedPersonId.value === id}
      movable={!person.fromEmployer}
      menu={() => personMenu(person)}
      onOpen={() => goTo.person(id)}
    >
      {place.folds?.isOpen(id) === false && <small title={countOf(reports, 'report')}>{reports}</small>}
    </TeamRow>
  );
}

/** What the agent does now, else what is the matter with it, else its role. */
function agentSubtitle(agent: Agent): string {
  if (isAgentWorking(agent.id)) return mainRunOf(agent.id)?.note || 'Working';
  const { key, label } = agentStatus(agent);
  return key === 'idle' ? agent.role : label;
}
