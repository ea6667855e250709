import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { errorText, throwBadRequest, throwNotFound } from '../../../../common/errors.ts';
import type { ReadOf } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import { humanId } from '../../../../common/ids.ts';
import { isGiven, type JsonObject } from '../../../../common/json.ts';
import { splitHowIWork } from '../../../../common/org/instruction-sections.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { generalModeKey } from '../../../../common/records/mode.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { joined } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { displayNameOf } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { effortField, filledText } from '../../../tools/tool-fields.ts';
import { refuseOnCompanyAgent } from '../../../visibility/company-agents.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { lookUp } from '../../agent-texts/look-up.ts';
import { canHaveReports } from '../../reporting-lines.ts';
import { activeSpace, requireActiveSpace } from '../../spaces/tools/active-space.ts';
import type { AgentChanges } from '../agent-edit.ts';
import { movingNeeds, requirePc } from './agent-pcs.ts';
import { changedPolicy, pinModel } from './pin-model.ts';

const hireFields = {
  name: is
    .text(60)
    .maybe()
    .about(
      'The name the hire goes by, as the person wants it: a first name ("Mara"), a role ("Firmenberater") or both; without it the hire gets a free first name.',
    ),
  template: is.text().maybe().about('A key from agents.templates.'),
  role: is.text(120).maybe().about('The job.'),
  instructions: is
    .text(8000)
    .maybe()
    .about(
      'Who the colleague is and for whom they work, a few lines under "## My role"; their first piece of work is a to-do of its own (tasks.add).',
    ),
  mode: is.text().maybe(),
  managerId: is.text().maybe().about("'' = the person."),
  spaceId: is.text().maybe().about("Default the template's or its manager's space; a private one only from inside it."),
  device: is
    .integer(1)
    .maybe()
    .about(
      "The number of its home PC, where its turns, terminal and screen work run; default this one. Whichever it is, the hire is at home on all of the person's own PCs.",
    ),
  model: filledText(200)
    .maybe()
    .about(
      'An id from models.list: the smallest model that does the hardest step of this work as well as the strongest would.',
    ),
  effort: effortField,
};

const undescribed = Object.entries(hireFields).map(([key, field]) => [key, field.schema({ description: undefined })]);

/** The same fields once more; their descriptions would only cost every call its tokens twice. */
const teamField = is
  .list(is.record<typeof hireFields>(Object.fromEntries(undescribed)), 6)
  .schema({ minItems: 1 })
  .maybe()
  .about('A whole team: the same fields for each hire.');

const maxShownChars = 6000;

export const templatesTool = defineTool({
  name: 'agents.templates',
  description: 'Lists the agent templates I can hire from, and who a hire reports to.',
  fields: {},
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: () => reversibleEffect('List agent templates'),
  run: (_, { services }) =>
    services.agents
      .templates()
      .map(({ key, name, role, description, mode, spaceKind, reportsTo }) =>
        dropUndefined({ key, name, role, description, mode, area: spaceKind, reportsTo }),
      ),
});

export const createAgentTool = defineTool({
  name: 'agents.create',
  description:
    'Hires one agent or a whole team, from a template or a role. Each reports to me unless managerId says otherwise; a head from template "head" stands beside me and reports to the person. A new colleague\'s context starts here, so this is where I name the model and effort of its work; without a model its kind settles one (an agent that leads runs on the frontier tier, one that executes on the strong tier, as the person\'s model choice shifts them).',
  fields: { ...hireFields, agents: teamField },
  agentArgs: ['managerId'],
  category: 'agents',
  does: 'changes',
  shows: 'theirs',
  needs: {
    gate: 'team',
    more: ({ agents = [], device }, { services }) =>
      movingNeeds(services, [device, ...agents.map((hire) => hire.device)]),
    byOt: ['agents.create'],
  },
  refusedNow(context, { agents, ...single }) {
    if (agents && Object.values(single).some(isGiven))
      return 'Give either one hire in the top-level fields or a team in "agents", not both.';
    for (const hire of agents ?? [single]) {
      if (hire.managerId && !canHaveReports(context.services, hire.managerId)) throwNotFound('Manager');
      // The caller's own id says no more than leaving it out.
      const isForOthers = hire.managerId && ![humanId, context.agent.id].includes(hire.managerId);
      if (isForOthers && isPersonsOwn(context.services, hire))
        return `Whoever is hired from "${hire.template}" works for the owner alone. For somebody else I give role and instructions without a template.`;
      if (hire.mode !== undefined) context.services.modes.require(hire.mode);
      hireSpace(context, hire);
    }
    return undefined;
  },
  describe({ agents, ...single }, context) {
    const hires = agents ?? [single];
    const start = hires.length > 1 ? `Hire ${hires.length} agents:` : hires[0]?.name?.trim() ? 'Hire agent' : 'Hire';
    return reversibleEffect(cutText(`${start} ${hires.map((hire) => hireLabel(context, hire)).join(', ')}`, 1500));
  },
  async run({ agents, ...single }, context) {
    if (!agents) return hireOne(context, single);
    const results: JsonObject[] = [];
    for (const hire of agents) {
      const label = hire.name || hire.template || hire.role || 'agent';
      results.push(
        await hireOne(context, hire).catch((error) => ({ ok: false, hire: label, error: errorText(error) })),
      );
    }
    return { ok: results.every(({ ok }) => ok), results };
  },
});

export const archiveAgentTool = defineTool({
  name: 'agents.archive',
  description:
    'Archives an agent or myself. The successor takes over role, reports and open tasks; without one they move up to the manager.',
  fields: {
    agentId: is.text().maybe(),
    successorId: is.text().maybe(),
    reason: is.text(300).schema({ minLength: 3 }),
  },
  agentArgs: ['agentId', 'successorId'],
  category: 'agents',
  does: 'changes',
  shows: 'theirs',
  needs: { gate: 'team', byOt: ['agents.archive'] },
  refusedNow(context, { agentId = '', successorId }) {
    const { services, agent } = context;
    if (!isLiveAgentId(services, agentId || agent.id)) throwNotFound('Agent');
    refuseOnCompanyAgent(services, agentId || agent.id);
    if (services.agents.list().length <= 1) return 'The last agent stays.';
    if (successorId && !isLiveAgentId(services, successorId)) throwNotFound('Successor');
    return undefined;
  },
  describe({ agentId, successorId, reason }, context) {
    const id = agentId || context.agent.id;
    const successor = successorId ? ` (successor ${displayNameOf(context, successorId)})` : '';
    return reversibleEffect(`Archive agent ${displayNameOf(context, id)}${successor}: ${cutText(reason, 160)}`, id);
  },
  run({ agentId: given, successorId, reason }, { services, agent }) {
    const { agents } = services;
    const agentId = given || agent.id;
    const reportsMoved = agents.reportsOf(agentId).flatMap(({ id, name }) => (id === successorId ? [] : name));
    agents.archive(agentId, { successorId, by: agent.id });
    const successor = successorId ? agents.require(successorId).name : undefined;
    return dropUndefined({ ok: true, agentId, successor, reportsMovedTo: successor, reportsMoved, reason });
  },
});

/** Hires one agent whole, with its PC and model, or not at all. */
async function hireOne(context: ToolContext, hire: Hire): Promise<JsonObject> {
  const { services, agent: caller } = context;
  const { agents } = services;
  const { template, role, mode, instructions, device, effort } = hire;
  const isOwners = isPersonsOwn(services, hire);
  const spaceId = hireSpace(context, hire).id;
  const pc = device === undefined ? undefined : requirePc(services, device);
  const pin = hire.model === undefined ? undefined : await pinModel(services, hire.model);

  const existing = isOwners && agents.list().find((agent) => agent.template === template);
  if (existing) {
    const note = `${existing.name} already works for the person; I talk to them instead of hiring another.`;
    return { ...hiredFields(existing), existing: true, note };
  }
  const hired = services.db.tx(() => {
    const placing = { managerId: managerOf(caller, hire), spaceId, createdBy: caller.id };
    const agent = agents.create({
      name: hire.name?.trim() || undefined,
      template,
      role,
      mode,
      instructions,
      ...placing,
    });
    const changes: AgentChanges = {
      ...(pc && !pc.self && { deviceId: pc.id }),
      ...((pin?.id || effort) && { modelPolicy: changedPolicy(agent, effort, pin) }),
    };
    return Object.keys(changes).length > 0 ? agents.update(agent.id, changes, caller.id) : agent;
  });

  const ignored =
    isOwners &&
    (role || mode || instructions) &&
    `${hired.name} works for the person, so role, mode and instructions come from the template. I say anything else in a chat.`;
  return dropUndefined({
    ...hiredFields(hired),
    space: activeSpace(services, hired.spaceId)?.name,
    worksOn: pc?.name,
    runsOn: await runsOn(services, hired).catch(() => undefined),
    note: joined(' ', [ignored, pin?.note]) || undefined,
    system: lookUp(services, () => systemOf(services, hired)),
  });
}

/** From a template of agents that answer to the owner, whoever hires them. */
function isPersonsOwn({ agents }: Services, { template }: Hire): boolean {
  return Boolean(template && agents.template(template)?.reportsTo);
}

/** Null is the person. */
function managerOf(caller: Agent, { managerId, template }: Hire): string | null {
  if (managerId === undefined) return template === 'head' ? null : caller.id;
  return managerId && managerId !== humanId ? managerId : null;
}

function hiredFields({ id, name, role, spaceId }: Agent): JsonObject {
  return dropUndefined({ ok: true, agentId: id, name, role, spaceId });
}

async function runsOn({ modes, router, catalog }: Services, agent: Agent): Promise<string> {
  const mode = attempt(() => modes.get(agent.mode)) ?? modes.get(generalModeKey);
  const { modelId, effort, reason } = await router.route({ agent, mode });
  const why = modelId === agent.modelPolicy.pin ? 'the model I named' : reason.split(' · ')[0];
  return `${catalog.get(modelId)?.name ?? modelId} · ${effort} – ${why}`;
}

function systemOf({ agentCore, agents }: Services, { id, name }: Agent): JsonObject {
  return dropUndefined({
    path: attempt(() => join(agentCore.folder(id), 'SYSTEM.md')),
    text: cutText(splitHowIWork(agents.instructions(id).others).rest.trim(), maxShownChars),
    next: `${name} starts from the team's standard SYSTEM.md with the "who you are" I gave under "## My role" (above: that part) and makes the file their own in their first turn (skill system-prompt). I start ${name} now with the brief for it: a first line in our 1:1 (chat.direct) with who they are for the person and what I found – the colleagues, folders and accounts of the work, an earlier piece that shows what good looks like – or a first real to-do (tasks.add for ${name}). Then I read what they wrote and say what I would sharpen.`,
  });
}

/** The space of a hire. Without an id the organisation settles it, and `label` says how it will. */
function hireSpace({ services, agent }: ToolContext, hire: Hire): { id?: string; label?: string } {
  const { agents } = services;
  const kind = hire.template ? agents.template(hire.template)?.spaceKind : undefined;
  const managers = activeSpace(services, agents.get(hire.managerId || agent.id)?.spaceId);
  const inherited = !kind || managers?.kind === kind ? managers : undefined;
  const space = hire.spaceId ? requireActiveSpace(services, hire.spaceId) : inherited;
  if (space?.kind === 'private' && kind !== 'private' && agents.get(agent.id)?.spaceId !== space.id)
    throwBadRequest(`Only an agent in the private space "${space.name}" hires into it; spaceId names another one.`);
  if (space || !kind) return { id: space?.id, label: space?.name };
  const ofKind = agents.spaces.list().find((other) => other.kind === kind);
  return { label: ofKind?.name ?? (kind === 'custom' ? undefined : `a new ${kind} space`) };
}

/** What the person reads of a hire that they are asked about. */
function hireLabel(context: ToolContext, hire: Hire): string {
  const template = hire.template ? context.services.agents.template(hire.template) : undefined;
  const name = hire.name?.trim();
  const wishes: Hire = template?.reportsTo ? {} : hire;
  const role = wishes.role ?? template?.role;
  const details = joined(', ', [
    role !== (name || template?.name) && role,
    !name && 'gets a first name',
    wishes.mode && wishes.mode !== template?.mode && `mode ${wishes.mode}`,
    wishes.instructions && 'own instructions',
  ]);
  const space = attempt(() => hireSpace(context, hire).label);
  return joined(' ', [
    name || `a new ${template?.name ?? 'agent'}`,
    details && `(${details})`,
    space && `into ${space}`,
  ]);
}

type Hire = ReadOf<typeof hireFields>;
