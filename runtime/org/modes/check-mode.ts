import { dropUndefined, eachField } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import {
  isModeKey,
  type ModeFields,
  minTiers,
  modeCategories,
  modeWorkspaces,
  qualifiedTiers,
} from '../../../common/records/mode.ts';
import { capitalized, oneLine } from '../../../common/text/cut-text.ts';

/** The fields of a mode as they were entered. */
export type ModeInput = {
  [Field in Exclude<keyof ModeFields, 'key'>]?: ModeFields[Field] extends string[] ? string[] : string;
};

const modeLimits = { name: 60, description: 500, verifier: 500, instructions: 20_000, entries: 40 };

export function defaultModeName(key: string): string {
  return capitalized(key);
}

export function readModeFileKey(value: string, what: string): string {
  const key = value.trim().toLowerCase();
  return isModeKey(key)
    ? key
    : throwBadRequest(`${what}: mode keys are lowercase letters, digits and hyphens (at most 64).`);
}

/** A mode of the company: what the input leaves out comes from the base. */
export function checkMode(key: string, input: ModeInput, base?: ModeFields): ModeFields {
  const given: ModeInput = { ...base, ...dropUndefined({ ...input }) };
  const name = checkModeText(given.name ?? defaultModeName(key), 'name');
  const description = checkModeText(given.description ?? '', 'description');
  const verifier = checkModeText(given.verifier ?? '', 'verifier') || undefined;
  const instructions = (given.instructions ?? '').replaceAll('\r\n', '\n').trim();
  if (!name) throwBadRequest('name: a mode needs a name.');
  if (!description) throwBadRequest('description: a mode needs a description (what kind of work it is for).');
  if (!instructions) throwBadRequest('instructions: a mode needs instructions (the prompt section agents get in it).');
  checkLength(instructions, 'instructions');
  const tools = checkModeList(given.tools, 'tools', (tool) => /^!?[a-z*][a-z0-9_.*-]{0,63}$/.test(tool));

  return eachField({
    key,
    name,
    description,
    tools: tools.length > 0 ? tools : ['*'],
    skills: checkModeList(given.skills, 'skills', isModeKey),
    workspace: given.workspace ? requireOneOf(given.workspace, 'workspace', modeWorkspaces) : undefined,
    qualifiedTier: given.qualifiedTier ? requireOneOf(given.qualifiedTier, 'qualifiedTier', qualifiedTiers) : undefined,
    minTier: given.minTier === undefined ? undefined : requireOneOf(given.minTier, 'minTier', minTiers),
    category: requireOneOf(given.category ?? 'chat', 'category', modeCategories),
    verifier,
    instructions,
  });
}

function checkLength(text: string, field: keyof typeof modeLimits): string {
  return text.length <= modeLimits[field]
    ? text
    : throwBadRequest(`${field}: at most ${modeLimits[field]} characters.`);
}

function checkModeText(text: string, field: keyof typeof modeLimits): string {
  return checkLength(oneLine(text), field);
}

function checkModeList(list: string[] | undefined, field: string, isValid: (entry: string) => boolean): string[] {
  const entries = [...new Set(list?.map((entry) => entry.trim()).filter(Boolean))];
  if (entries.length > modeLimits.entries) throwBadRequest(`${field}: at most ${modeLimits.entries} entries.`);
  const invalid = entries.find((entry) => !isValid(entry));
  return invalid === undefined ? entries : throwBadRequest(`${field}: '${invalid}' is not a valid entry.`);
}

function requireOneOf<Word extends string>(value: string, field: string, allowed: readonly Word[]): Word {
  return allowed.find((word) => word === value) ?? throwBadRequest(`${field}: one of ${allowed.join(', ')}.`);
}
