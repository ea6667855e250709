import { is } from '../fields/is.ts';
import type { VoiceChoice } from '../models/realtime-voices.ts';
import { instructionsMax } from '../org/instruction-sections.ts';
import type { AgentNode } from '../org/reporting-chain.ts';
import type { LiveActivity } from '../records/activity.ts';
import type { Agent } from '../records/agent.ts';
import { homeMax } from '../records/agent.ts';
import { agentFieldsWith } from '../records/agent-columns.ts';
import type { AgentTemplate } from '../records/agent-template.ts';
import type { Run, RunItem } from '../records/run.ts';
import type { Space } from '../records/space.ts';
import { spaceKinds } from '../records/space.ts';
import { maxAgentName, maxAgentRole } from '../written-limits.ts';
import { instantField } from './instant-field.ts';
import { method, reading, skip } from './method.ts';

const maxSort = 1_000_000;

const instructionsField = is.words(instructionsMax, { allowEmpty: true });

export const agentPatchKeys = agentFieldsWith('changedBy', 'each CEO', 'the owner');
export const fixedInPersonalAgents = agentFieldsWith('changedBy', 'the owner');

/** The organisation checks the values; null removes one. */
export type AgentPatch = { [Key in (typeof agentPatchKeys)[number]]?: (Agent & { instructions: string })[Key] | null };

export interface VoiceSample {
  audio: string;
  mime: string;
}

export const orgMethods = {
  'spaces.list': reading<Space[]>().takes('Lists the spaces that are not archived.'),
  'spaces.save': method<Space>().takesOnly(
    'Creates a space, or with an id changes it. A color of null removes the color.',
    {
      id: is.id.maybe(),
      name: is.text(80),
      kind: is.oneOf(spaceKinds).maybe(),
      color: is.text(40).orNull(),
      sort: is.integer(-maxSort, maxSort).maybe(),
    },
  ),
  'spaces.archive': method().takes('Archives a space.', { id: is.id }),

  'agents.list': reading<Agent[]>().takes('Lists the agents.', { includeArchived: is.boolean.maybe() }),
  'agents.get': reading<Agent>().takes('Gives one agent.', { id: is.id }),
  'agents.instructions': reading<{ text: string }>().takes("Gives an agent's instructions (SYSTEM.md).", { id: is.id }),
  'agents.org': reading<AgentNode[]>().takes('Gives the tree of who reports to whom.'),
  'agents.templates': reading<AgentTemplate[]>().takes('Lists the templates that new agents can start from.'),
  'agents.create': method<Agent>().takesOnly('Hires an agent, from a template or from nothing.', {
    name: is.text(maxAgentName).maybe(),
    template: is.text(80).maybe(),
    role: is.text(maxAgentRole, { allowEmpty: true }).maybe(),
    managerId: is.memberId.maybe(),
    spaceId: is.id.maybe(),
    instructions: instructionsField.maybe(),
    mode: is.text(60).maybe(),
    home: is.text(homeMax).maybe(),
  }),
  'agents.update': method<Agent>().takesOnly(
    `Changes an agent. The patch takes ${agentPatchKeys.join(', ')}; base holds the instructions the edit began from.`,
    {
      id: is.id,
      patch: is.object<AgentPatch>().maybe().words(),
      base: is.record({ instructions: instructionsField.maybe() }).maybe(),
    },
  ),
  'agents.newPortrait': method<{ taskId: string }>().takesOnly('Asks an agent to make a new portrait of itself.', {
    id: is.id,
  }),
  'agents.voices': reading<(VoiceChoice & { takenBy: string[] })[]>().takes(
    'Lists the voices that the model accounts offer, each with the agents that speak in it.',
  ),
  'agents.voiceSample': reading<VoiceSample>().takesOnly('Gives one spoken sentence in a voice, as base64.', {
    voice: is.text(40),
  }),
  'agents.archive': method().takesOnly(
    'Archives an agent. A successor takes its place and its reports; without one they move up.',
    {
      id: is.id,
      successorId: is.agentId.maybe(),
    },
  ),
  'agents.restore': method<Agent>().takes('Brings an archived agent back.', { id: is.id }),

  'agents.activity': reading<LiveActivity[]>().takes('Lists the turns that run now.'),
  'agents.runs': reading<Run[]>().takes("Lists an agent's runs on this PC, the newest first.", {
    id: is.id,
    limit: is.integer(1, 200).maybe(),
    skip,
  }),
  'agents.log': reading<{ runs: Run[]; items: RunItem[]; before?: number }>().takesOnly(
    'Gives a page of what an agent did on this PC: runs with their items. before leads to older pages.',
    { id: is.id, before: instantField.maybe() },
  ),
  'runs.items': reading<RunItem[]>().takes('Lists the steps of a run.', { runId: is.id }),
  'runs.cancel': method().takesOnly(
    "Stops a run. With agentId and chatId, that agent's turn in the chat is stopped when this run is already over.",
    { runId: is.id, agentId: is.agentId.maybe(), chatId: is.id.maybe() },
  ),
};
