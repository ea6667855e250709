import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isGiven, type JsonObject } from '../../../common/json.ts';
import { avatarAfterRename } from '../../../common/org/avatars.ts';
import { instructionsMax } from '../../../common/org/instruction-sections.ts';
import type { Agent, AgentVoice } from '../../../common/records/agent.ts';
import type { AgentFieldWith, agentColumns, PlainField } from '../../../common/records/agent-columns.ts';
import { isModeKey } from '../../../common/records/mode.ts';
import type { Companions } from '../../../common/records/record-of.ts';
import { nameKey } from '../../../common/text/name-text.ts';
import { maxAgentRole } from '../../../common/written-limits.ts';
import { ownPolicy } from '../../models/routing/policy/effective-policy.ts';
import { validatePolicy } from '../../models/routing/policy/validate-policy.ts';
import type { Services } from '../../services.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { checkAvatarValue, readAvatar } from '../fields/avatar-checks.ts';
import { checkBoundedText, checkName, checkSettingsObject, rejectField } from '../fields/field-checks.ts';
import { checkManager } from '../reporting-lines.ts';
import { stripStandardComment } from './compose-instructions.ts';
import { checkPlain } from './plain-fields.ts';

const maxSkills = 100;
const maxHomes = 32;

type EditedField = Exclude<AgentFieldWith<{ changedBy: 'each CEO' | 'the owner' } | { inTool: true }>, 'instructions'>;

/** Values as the caller sent them. Only the keys present are touched; null clears an optional field. */
export type AgentChanges = { [Field in EditedField | 'instructions']?: unknown };

const checks: {
  [Field in Exclude<EditedField, PlainField>]: (
    value: unknown,
    services: Services,
    agent: Agent,
    by: string,
  ) => Agent[Field];
} = {
  name: (name, services, agent) => checkNewName(services, agent, name),
  role: checkRole,
  avatar: (avatar) => checkAvatarValue(readAvatar(avatar)),
  mode: checkModeKey,
  skills: (skills) => checkSkills(skills ?? []),
  modelPolicy: checkModelPolicy,
  deviceId: (device) => checkBoundedText(device ?? '', 'device', 80) || undefined,
  homes: checkHomes,
  voice: (voice) => checkVoice(voice ?? {}),
  status: checkStatus,
  spaceId: (space, { agents }) => ifSet(space, (id) => agents.spaces.require(id).id),
  managerId: (manager, services, agent) => ifSet(manager, (id) => checkManager(services, agent.id, id)),
};

type Alongside = Companions<typeof agentColumns>;

/** What belongs to a field (`with` in its column), when that one is set without it: it may stay, or be over. */
const alongside: { [Field in keyof Alongside]: (agent: Agent) => Alongside[Field] } = {
  avatar: ({ look }) => ({ look }),
  deviceId: ({ homes }) => ({ homes }),
};

/** The edited record, checked but not stored. `by`: the member who edits it. */
export function applyAgentEdit(services: Services, agent: Agent, changes: AgentChanges, by: string): Agent {
  const edited = Object.entries(checks).flatMap(([field, check]) =>
    field in changes ? [[field, check(changes[field as EditedField], services, agent, by)]] : [],
  );
  const belonging = Object.entries(alongside).map(([field, after]) => (field in changes ? after(agent) : {}));
  const next: Agent = Object.assign({ ...agent }, ...belonging, Object.fromEntries(edited), checkPlain(changes));
  if ('name' in changes && !('avatar' in changes)) next.avatar = avatarAfterRename(agent, next.name);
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
  if (nameKey(name) !== nameKey(agent.name) && agents.nameTaken(name, agent.id)) {
    throw new OstrelError('conflict', `"${name}" is taken. Choose a different agent name.`);
  }
  return name;
}

export function checkRole(value: unknown): string {
  return checkBoundedText(value ?? '', 'role', maxAgentRole).trim();
}

export function checkInstructions(value: unknown): string {
  return checkBoundedText(value ?? '', 'instructions', instructionsMax);
}

export function checkModeKey(value: unknown): string {
  return isModeKey(value) ? value : rejectField('Choose a valid mode.', 'mode');
}

export function checkSkills(value: unknown): string[] {
  const isSkillName = (name: unknown) => typeof name === 'string' && /^[A-Za-z0-9][\w.-]{0,79}$/.test(name);
  if (Array.isArray(value) && value.length <= maxSkills && value.every(isSkillName)) return [...new Set(value)];
  return rejectField('Choose valid skill names.', 'skills');
}

/** Who settled the model, or left it to the work again, is never taken from the caller: a person's pin outranks the tiers. */
function checkModelPolicy(value: unknown, services: Services, agent: Agent, by: string): JsonObject {
  const policy = validatePolicy(checkSettingsObject(value ?? {}, 'model policy'));
  const before = ownPolicy(agent);
  const signed = () => ({
    name: memberDisplayName(services, by),
    at: services.clock.now(),
    ...(by === agent.id && { self: true }),
  });
  return dropUndefined({ ...policy, pinBy: policy.pin === before.pin ? before.pinBy : signed() });
}

/** A voice with neither name nor speed is none. */
function checkVoice(value: unknown): AgentVoice | undefined {
  const { name, speed, ...others } = checkSettingsObject(value, 'voice');
  if (Object.keys(others).length > 0) throw new OstrelError('bad_request', 'Voice accepts only name and speed.');
  const voice = dropUndefined({
    name: (name ?? '') === '' ? undefined : checkVoiceName(name),
    speed: speed === undefined ? undefined : checkVoiceSpeed(speed),
  } satisfies Record<keyof AgentVoice, unknown>);
  return Object.keys(voice).length > 0 ? voice : undefined;
}

function checkVoiceName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : '';
  if (/^[A-Za-z0-9][\w. -]{0,39}$/.test(name)) return name;
  return rejectField('Enter a voice name like "nova" (letters, digits, dots, dashes; up to 40).', 'voice');
}

function checkVoiceSpeed(speed: unknown): number {
  if (typeof speed === 'number' && speed >= 0.25 && speed <= 4) return speed;
  throw new OstrelError('bad_request', 'Voice speed must be between 0.25 and 4.');
}

function checkHomes(value: unknown): string[] | undefined {
  if (!isGiven(value)) return undefined;
  if (!Array.isArray(value)) throw new OstrelError('bad_request', 'homes is a list of PCs.');
  if (value.length > maxHomes) throw new OstrelError('bad_request', `homes takes at most ${maxHomes} PCs.`);
  const homes = value.map((home) => checkBoundedText(home, 'home PC', 80)).filter(Boolean);
  return homes.length > 0 ? [...new Set(homes)] : undefined;
}

function checkStatus(value: unknown): Agent['status'] {
  if (value === 'paused' || value === 'idle') return value;
  throw new OstrelError('bad_request', "Only 'paused' (Pause) or 'idle' (Resume) can be set here.", {
    details: { param: 'patch.status' },
  });
}

/** A value that is no text names nobody, and is refused like any unknown id. */
function ifSet(value: unknown, check: (id: string) => string): string | undefined {
  if (!isGiven(value)) return undefined;
  return check(typeof value === 'string' ? value : '');
}
