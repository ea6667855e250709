import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isHumanId, isPersonId } from '../../../common/ids.ts';
import { agentRole } from '../../../common/org/agent-role.ts';
import { initialsAvatar } from '../../../common/org/avatars.ts';
import { instructionsMax, splitHowIWork, splitWhatIHave } from '../../../common/org/instruction-sections.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { AgentTemplate } from '../../../common/records/agent-template.ts';
import { generalModeKey } from '../../../common/records/mode.ts';
import { securitySettings } from '../../../common/settings/section-readers.ts';
import { newRecordId } from '../../numbers/new-record-id.ts';
import type { Services } from '../../services.ts';
import { requireActivePerson } from '../chats/member-checks.ts';
import { checkName } from '../fields/field-checks.ts';
import { checkInstructions, checkModeKey, checkRole, checkSkills } from './agent-edit.ts';
import { composeInstructions, insertTemplateInstructions, stripStandardComment } from './compose-instructions.ts';
import { ownerVars, standardFlags } from './standard-text.ts';

export interface NewAgent {
  createdBy: string;
  name?: string;
  template?: string;
  role?: string;
  instructions?: string;
  mode?: string;
  /** By default the hiring agent; null is the owner. */
  managerId?: string | null;
  spaceId?: string;
  /** The folder of its home project. */
  home?: string;
}

/** Checks a hire and fills in the defaults. It may make the template's space, so it belongs in a transaction. */
export function createAgentRecord(services: Services, input: NewAgent): { agent: Agent; instructions: string } {
  const { agents, db, clock } = services;
  const { createdBy } = input;
  const template = input.template ? requireTemplate(services, input.template) : undefined;
  agents.checkRoom();
  const hiringAgent = isHumanId(createdBy) ? undefined : agents.requireActive(createdBy);

  // An agent that answers to the owner alone is neither led nor shaped by the agent that hires it.
  const ownersOwn = template?.reportsTo === 'human';
  const managerId = ownersOwn || input.managerId === null ? undefined : input.managerId || hiringAgent?.id;
  const byPerson = isPersonId(managerId);
  if (managerId && byPerson) requireActivePerson(services, managerId);
  const manager = managerId && !byPerson ? agents.requireActive(managerId) : undefined;
  const wishes: Partial<NewAgent> = ownersOwn && hiringAgent ? {} : input;

  const now = clock.now();
  const id = newRecordId(db, 'ag', now, createdBy);
  const name = agents.freeName(checkName(input.name ?? agents.defaultName(id) ?? template?.name ?? 'Agent'));
  if (input.spaceId && agents.spaces.require(input.spaceId).archivedAt !== undefined) {
    throw new OstrelError('conflict', 'This space is archived.');
  }
  const role = checkRole(wishes.role ?? template?.role);
  const text = ownText(wishes.instructions, template?.instructions ?? '', hiringAgent !== undefined);

  const agent = dropUndefined<Agent>({
    id,
    name,
    role,
    avatar: initialsAvatar(id, name),
    managerId,
    mode: checkModeKey(wishes.mode ?? template?.mode ?? generalModeKey),
    skills: checkSkills(template?.skills ?? []),
    spaceId: input.spaceId || (template?.spaceKind && agents.spaces.forKind(template.spaceKind, manager?.spaceId)?.id),
    modelPolicy: {},
    status: 'idle',
    template: template?.key,
    createdBy,
    createdAt: now,
    updatedAt: now,
  });
  return { agent, instructions: stripStandardComment(composeInstructions(text, standardFor(services, agent))) };
}

function requireTemplate({ agents }: Services, key: string): AgentTemplate {
  const template = agents.template(key);
  if (template) return template;
  throw new OstrelError('not_found', 'This agent template does not exist.', { details: { template: key } });
}

/** A person's instructions replace the template's; a hiring agent's add to them. */
function ownText(given: string | undefined, templateText: string, hiredByAgent: boolean): string {
  const text = checkInstructions(given ?? templateText);
  const merged = hiredByAgent ? insertTemplateInstructions(text, templateText) : text;
  return merged.length <= instructionsMax ? merged : text;
}

/** What the instructions of a new agent say of its role. */
export function roleSection(services: Services, agent: Agent): string {
  return splitHowIWork(splitWhatIHave(standardFor(services, agent)).head).rest;
}

function standardFor({ promptTexts, settings }: Services, agent: Agent): string {
  const current = settings.get();
  const flags = standardFlags(agentRole(agent, []), securitySettings(current).mode);
  return promptTexts.render('standard', { ...ownerVars(current), role: agent.role, ...flags });
}
