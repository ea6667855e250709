import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isGiven } from '../../../common/json.ts';
import { avatarAfterRename } from '../../../common/org/avatars.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import {
  checkHomes,
  checkInstructions,
  checkModeKey,
  checkRole,
  checkSkills,
  checkStatus,
  checkVoice,
} from '../fields/agent-checks.ts';
import { checkAvatarValue, readAvatar } from '../fields/avatar-checks.ts';
import { checkBoundedText, checkName, checkSettingsObject } from '../fields/field-checks.ts';
import { checkManager } from '../reporting-lines.ts';
import { stripStandardComment } from './compose-instructions.ts';

type FixedField = 'id' | 'template' | 'createdBy' | 'createdAt' | 'updatedAt' | 'archivedAt';

/** Values as the caller sent them. Only the keys present are touched; null clears an optional field. */
export type AgentChanges = { [Field in Exclude<keyof Agent, FixedField> | 'instructions']?: unknown };

/** The edited record, checked but not stored. */
export function applyAgentEdit(services: Services, agent: Agent, changes: AgentChanges): Agent {
  const next = { ...agent };
  if ('name' in changes) {
    next.name = checkNewName(services, agent, changes.name);
    next.avatar = avatarAfterRename(agent, next.name);
  }
  if ('role' in changes) next.role = checkRole(changes.role);
  if ('avatar' in changes) next.avatar = checkAvatarValue(readAvatar(changes.avatar));
  if ('mode' in changes) next.mode = checkModeKey(changes.mode);
  if ('skills' in changes) next.skills = checkSkills(changes.skills ?? []);
  if ('modelPolicy' in changes) next.modelPolicy = checkSettingsObject(changes.modelPolicy ?? {}, 'model policy');
  if ('team' in changes) next.team = checkBoundedText(changes.team ?? '', 'team', 80).trim() || undefined;
  if ('deviceId' in changes) next.deviceId = checkBoundedText(changes.deviceId ?? '', 'device', 80) || undefined;
  if ('homes' in changes) next.homes = checkHomes(changes.homes);
  if ('look' in changes) next.look = checkBoundedText(changes.look ?? '', 'look', 240).trim() || undefined;
  if ('voice' in changes) next.voice = checkVoice(changes.voice ?? {});
  if ('status' in changes) next.status = checkStatus(changes.status);
  if ('spaceId' in changes) next.spaceId = ifSet(changes.spaceId, (id) => services.agents.spaces.require(id).id);
  if ('managerId' in changes) next.managerId = ifSet(changes.managerId, (id) => checkManager(services, agent.id, id));
  return dropUndefined(next);
}

/** The text to write; nothing when the edit has none, or nothing but an embedded copy of the standard. */
export function editedInstructions(changes: AgentChanges): string | undefined {
  if (!('instructions' in changes)) return undefined;
  const given = checkInstructions(changes.instructions);
  const text = stripStandardComment(given);
  return given.trim() && !text.trim() ? undefined : text;
}

function checkNewName({ agents }: Services, agent: Agent, value: unknown): string {
  const name = checkName(value);
  if (name.toLowerCase() !== agent.name.toLowerCase() && agents.nameTaken(name, agent.id)) {
    throw new OstrelError('conflict', 'Choose a different agent name.');
  }
  return name;
}

/** A value that is no text names nobody, and is refused like any unknown id. */
function ifSet(value: unknown, check: (id: string) => string): string | undefined {
  if (!isGiven(value)) return undefined;
  return check(typeof value === 'string' ? value : '');
}
