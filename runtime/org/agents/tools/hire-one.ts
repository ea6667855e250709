import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { splitHowIWork } from '../../../../common/org/instruction-sections.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { generalModeKey } from '../../../../common/records/mode.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { joined } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { lookUp } from '../../agent-texts/look-up.ts';
import { activeSpace } from '../../spaces/tools/active-space.ts';
import type { AgentChanges } from '../agent-edit.ts';
import { requirePc } from './agent-pcs.ts';
import type { Hire } from './hire-fields.ts';
import { hireSpace } from './hire-space.ts';
import { changedPolicy, pinModel } from './pin-model.ts';

const maxShownChars = 6000;

/** Hires one agent whole, with its PC and model, or not at all. */
export async function hireOne(context: ToolContext, hire: Hire): Promise<JsonObject> {
  const { services, agent: caller } = context;
  const { agents } = services;
  const { template, role, mode, instructions, device, effort } = hire;
  const isPersonsOwn = Boolean(template && agents.template(template)?.reportsTo);
  const spaceId = hireSpace(context, hire).id;
  const pc = device === undefined ? undefined : requirePc(services, device);
  const pin = hire.model === undefined ? undefined : await pinModel(services, hire.model);

  const existing = isPersonsOwn && agents.list().find((agent) => agent.template === template);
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
      ...((pin?.id || effort) && { modelPolicy: changedPolicy(context, agent, effort, pin) }),
    };
    return Object.keys(changes).length > 0 ? agents.update(agent.id, changes) : agent;
  });

  const ignored =
    isPersonsOwn &&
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
    text: cutText(splitHowIWork(agents.instructions(id, 'owner')).rest.trim(), maxShownChars),
    next: `${name} starts from the team's standard SYSTEM.md with the "who you are" I gave under "## My role" (above: that part) and makes the file their own in their first turn (skill system-prompt). I start ${name} now with the brief for it: a first line in our 1:1 (chat.direct) with who they are for the person and what I found – the colleagues, folders and accounts of the work, an earlier piece that shows what good looks like – or a first real to-do (tasks.add for ${name}). Then I read what they wrote and say what I would sharpen.`,
  });
}
