import type { ComponentChildren } from 'preact';
import { humanId, isPersonId } from '../../../../common/ids.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { Facts } from '../../controls/layout/table.tsx';
import { agentPlace, companyPcs } from '../../data/company-pcs.ts';
import { deviceList } from '../../data/devices.ts';
import { activeAgentList, activeAgentsById, peopleById } from '../../data/organisation.ts';
import { MemberLink, MemberLinks } from '../member-link.tsx';
import { leaderOf } from '../team-lists.ts';
import { RunsOnSelect } from './runs-on-select.tsx';

export function AgentFacts({ agent, readOnly }: { agent: Agent; readOnly?: boolean }) {
  const reports = activeAgentList.value.filter(({ managerId }) => managerId === agent.id).map(({ id }) => id);
  const manager = shownManager(agent);
  const place = agentPlace(agent, companyPcs(deviceList.use()));
  const facts: [string, ComponentChildren][] = [
    ['Reports to', manager === humanId ? <MemberLink id={humanId} label="You" fixed /> : <MemberLink id={manager} />],
  ];
  if (reports.length > 0) facts.push(['Reports', <MemberLinks ids={reports} />]);
  if (place) facts.push(['Runs on', <RunsOnSelect agent={agent} place={place} readOnly={readOnly} />]);
  return <Facts facts={facts} />;
}

/** An agent without a manager, or with one that is gone, reports to the owner. */
function shownManager(agent: Agent): string {
  const { managerId: id = '' } = agent;
  const known = id === humanId || isPersonId(id) || activeAgentsById.value.has(id) || peopleById.value.has(id);
  return known ? id : leaderOf(agent);
}
