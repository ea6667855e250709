import { dropUndefined, eachField } from '../../../../../common/columns.ts';
import { isPlainObject } from '../../../../../common/json.ts';
import type { AgentPatch } from '../../../../../common/methods/agents.ts';
import { nameInitials, sameAvatar } from '../../../../../common/org/avatars.ts';
import type { Agent, Avatar } from '../../../../../common/records/agent.ts';
import { oneLine } from '../../../../../common/text/cut-text.ts';
import { typedMap } from '../../../data/storage/typed-map.ts';

/** What people change of an agent outside the form; the last ones only agents do, or `ot`. */
type ChangedElsewhere =
  /** `setAgentPaused`. */
  | 'status'
  /** `RunsOnSelect`. */
  | 'deviceId'
  /** `moveAgent`. */
  | 'managerId'
  /** `AgentModelPicker`, at a line of its own. */
  | 'modelPolicy'
  | 'look'
  | 'mode'
  | 'skills'
  | 'spaceId'
  | 'team';

export interface EditorForm {
  name: string;
  role: string;
  instructions: string;
  avatar: Avatar;
  /** Empty when none is chosen. */
  voice: string;
}

export function editorForm({ name, role, avatar, voice }: Agent, instructions: string): EditorForm {
  return { name, role, instructions, avatar, voice: voice?.name ?? '' };
}

export interface OpenForm {
  /** As it was opened. */
  opened: EditorForm;
  form: EditorForm;
}

const isText = (value: unknown) => typeof value === 'string';
/** A form that an earlier version of the page has kept may lack a field. */
const fields: Record<keyof EditorForm, (value: unknown) => boolean> = {
  name: isText,
  role: isText,
  instructions: isText,
  avatar: isPlainObject,
  voice: isText,
};

/** By agent. */
export const openForms = typedMap(
  'agent',
  (value): value is OpenForm => isPlainObject(value) && isForm(value.opened) && isForm(value.form),
);

function isForm(value: unknown): value is EditorForm {
  return isPlainObject(value) && Object.entries(fields).every(([name, isField]) => isField(value[name]));
}

/**
 * What the person changed since the form was `opened`, and the agent does not have yet. A field that they left alone
 * is never sent: it may have been changed meanwhile, as the avatar is by a portrait.
 */
export function agentPatch(agent: Agent, opened: EditorForm, form: EditorForm): AgentPatch {
  const name = oneLine(form.name);
  const role = form.role.trim();
  const { instructions, voice } = form;
  const avatar = avatarToSave(form.avatar, name || agent.name);
  return dropUndefined({
    name: ['', opened.name, agent.name].includes(name) ? undefined : name,
    role: [opened.role, agent.role].includes(role) ? undefined : role,
    instructions: instructions === opened.instructions ? undefined : instructions,
    avatar: [opened.avatar, agent.avatar].some((other) => looksAlike(other, avatar)) ? undefined : avatar,
    voice: ['', opened.voice, agent.voice?.name].includes(voice) ? undefined : { ...agent.voice, name: voice },
  } satisfies Record<Exclude<keyof AgentPatch, ChangedElsewhere>, unknown>);
}

function avatarToSave({ kind, value, color }: Avatar, name: string): Avatar {
  if (kind === 'image') return { kind, value };
  return eachField({ kind, value: kind === 'initials' ? nameInitials(name) : value.trim(), color });
}

/** The runtime derives the initials from a new name by itself. */
function looksAlike(a: Avatar, b: Avatar): boolean {
  if (a.kind !== b.kind) return false;
  if (a.kind === 'image') return a.value === b.value;
  return a.kind === 'initials' ? a.color === b.color : sameAvatar(a, b);
}
