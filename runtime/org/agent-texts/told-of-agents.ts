import { humanId } from '../../../common/ids.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { joined } from '../../../common/text/wording.ts';
import { displayNameOf } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Reader } from '../../visibility/readers.ts';
import { agentPcName } from '../agents/tools/agent-pcs.ts';
import { activeSpace } from '../spaces/tools/active-space.ts';

interface Listing {
  context: ToolContext;
  reader: Reader;
  working: boolean;
}

/** Under its name in `agents.list`. */
type Fact = (agent: Agent, listing: Listing) => Record<string, unknown>;

interface Told {
  /** Who reads it in `agents.list`: whoever may see the agent, the agent alone, or turns for the owner. */
  to: 'all' | 'itself' | 'owner' | 'nobody';
  fact: Fact;
  besideName: (agent: Agent) => string;
}

const notBeside = () => '';
/** It stands beside the agent's name, too, where others are introduced to it: in calls, and to whoever gives out work. */
const toAllAndBesideName = (fact: Fact, besideName: Told['besideName']): Told => ({ to: 'all', fact, besideName });
const toAll = (fact: Fact): Told => ({ to: 'all', fact, besideName: notBeside });
const toItself = (fact: Fact): Told => ({ to: 'itself', fact, besideName: notBeside });
const toOwner = (fact: Fact): Told => ({ to: 'owner', fact, besideName: notBeside });
const toNobody: Told = { to: 'nobody', fact: () => ({}), besideName: notBeside };

/** What agents learn of each other by what is kept of each. Prompts name them only, with how they get on (`teamNowSection`). */
const told: { [Field in keyof Required<Agent>]: Told } = {
  id: toAll(({ id }) => ({ id })),
  name: toAll(({ name }) => ({ name })),
  role: toAllAndBesideName(
    ({ role }) => ({ role }),
    ({ role }) => role,
  ),
  mode: toAll(({ mode }) => ({ mode })),
  team: toAll(({ team }) => ({ team })),
  managerId: toAll(manager),
  spaceId: toAll(space),
  status: toAll(({ archivedAt, status }, { working }) => ({
    status: archivedAt !== undefined ? 'archived' : working ? 'working' : status,
  })),
  // How it looks and sounds matters to an agent only of itself.
  avatar: toItself(({ avatar }) => ({ me: true, avatar: avatar.kind })),
  look: toItself(({ look }) => ({ look })),
  voice: toItself(({ voice }) => ({ voice })),
  modelPolicy: toOwner(({ modelPolicy: { pin, effort } }) => ({ model: pin, effort })),
  deviceId: toOwner(({ deviceId }, { context }) => ({
    worksOn: deviceId && agentPcName(context.services, deviceId),
  })),
  archivedAt: toNobody,
  homes: toNobody,
  skills: toNobody,
  template: toNobody,
  ofCompany: toNobody,
  createdBy: toNobody,
  createdAt: toNobody,
  updatedAt: toNobody,
};

export function listedAgent(agent: Agent, listing: Listing): Record<string, unknown> {
  const { context, reader } = listing;
  const isFor = { all: true, itself: agent.id === context.agent.id, owner: reader.isOwner, nobody: false };
  return Object.assign({}, ...Object.values(told).map(({ to, fact }) => isFor[to] && fact(agent, listing)));
}

/** What stands beside an agent's name where others are introduced to it. */
export function besideName(agent: Agent | undefined): string {
  const texts = agent ? Object.values(told).map((one) => one.besideName(agent)) : [];
  return joined(', ', texts);
}

function manager({ managerId = humanId }: Agent, { context, reader }: Listing) {
  const lead = context.services.agents.get(managerId);
  const isShown = !lead || reader.seesAgent(lead);
  return { manager: isShown ? `${displayNameOf(context, managerId)} (${managerId})` : undefined };
}

function space({ spaceId }: Agent, { context, reader }: Listing) {
  const found = activeSpace(context.services, spaceId);
  return { space: found && reader.seesSpace(found.id) ? `${found.name} (${found.id})` : undefined };
}
