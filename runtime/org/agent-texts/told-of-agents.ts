import { humanId } from '../../../common/ids.ts';
import type { Agent } from '../../../common/records/agent.ts';
import {
  type AgentField,
  type AgentFieldWith,
  agentFields,
  agentFieldsWith,
  type PlainField,
} from '../../../common/records/agent-columns.ts';
import { listText } from '../../../common/text/present-texts.ts';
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

/** Those that some agent is told of. Who that is stands in `agentFields`. */
type ToldField = AgentFieldWith<{ agents: Exclude<AgentField['agents'], 'none'> }>;

/**
 * How agents read what is kept of each other, in this order. A plain field may be left out here: it reads as it is kept. Prompts
 * name agents only, with how they get on (`teamNowSection`).
 */
const facts: Record<Exclude<ToldField, PlainField>, Fact> & { [Field in keyof Agent]?: Fact } = {
  id: ({ id }) => ({ id }),
  name: ({ name }) => ({ name }),
  role: ({ role }) => ({ role }),
  mode: ({ mode }) => ({ mode }),
  team: ({ team }) => ({ team }),
  managerId: manager,
  spaceId: space,
  status: ({ archivedAt, status }, { working }) => ({
    status: archivedAt !== undefined ? 'archived' : working ? 'working' : status,
  }),
  avatar: ({ avatar }) => ({ me: true, avatar: avatar.kind }),
  look: ({ look }) => ({ look }),
  voice: ({ voice }) => ({ voice }),
  modelPolicy: ({ modelPolicy: { pin, effort } }) => ({ model: pin, effort }),
  deviceId: ({ deviceId }, { context }) => ({
    worksOn: deviceId && agentPcName(context.services, deviceId),
  }),
};
const fields = Object.keys({ ...facts, ...agentFields }) as (keyof Agent)[];

/** What an agent can learn there of others, for whoever looks for a tool that tells it. */
export const listedWords = listText(
  Object.values({
    id: 'id',
    name: 'name',
    role: 'role',
    mode: 'mode',
    team: 'team',
    managerId: 'manager',
    spaceId: 'space',
    modelPolicy: 'model',
    deviceId: 'PC',
    status: 'how busy they are',
  } satisfies Record<AgentFieldWith<{ agents: 'all' | 'introduced' | 'owner' }>, string>),
);

export function listedAgent(agent: Agent, listing: Listing): Record<string, unknown> {
  const { context, reader } = listing;
  const isFor = {
    all: true,
    introduced: true,
    itself: agent.id === context.agent.id,
    owner: reader.isOwner,
    none: false,
  } satisfies Record<AgentField['agents'], boolean>;
  const told = fields.filter((field) => isFor[agentFields[field].agents]);
  return Object.assign({}, ...told.map((field) => facts[field]?.(agent, listing) ?? { [field]: agent[field] }));
}

const introduced = agentFieldsWith('agents', 'introduced');

/** What stands beside an agent's name where others are introduced to it. */
export function besideName(agent: Agent | undefined): string {
  const words = agent ? introduced.map((field) => agent[field]) : [];
  return joined(', ', words);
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
