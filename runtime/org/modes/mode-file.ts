import { eachField } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { isGiven } from '../../../common/json.ts';
import {
  generalModeKey,
  type ModeFields,
  minTiers,
  modeWorkspaces,
  qualifiedTiers,
} from '../../../common/records/mode.ts';
import { parseFrontMatter, stringList } from '../../../common/text/front-matter.ts';
import { checkMode, defaultModeName, readModeFileKey } from './check-mode.ts';

/** A shipped file is taken on trust: what cannot be used in it is left out. */
export function shippedMode(fileKey: string, text: string): ModeFields {
  const { data, body } = parseFrontMatter(text);
  const textOf = (value: unknown) => (typeof value === 'string' && value.trim()) || undefined;
  const key = (textOf(data.key) ?? fileKey).toLowerCase();
  if (!/^[a-z0-9-]+$/.test(key)) throw new Error(`invalid mode key '${key}'`);
  const tools = stringList(data.tools);
  return eachField({
    key,
    name: textOf(data.name) ?? defaultModeName(key),
    description: textOf(data.description) ?? '',
    skills: stringList(data.skills),
    tools: tools.length > 0 ? tools : ['*'],
    category: textOf(data.category) ?? (key === generalModeKey ? 'chat' : key),
    workspace: modeWorkspaces.find((workspace) => workspace === data.workspace),
    verifier: textOf(data.verifier),
    minTier: minTiers.find((tier) => tier === (data.minTier ?? data.min_tier)),
    qualifiedTier: qualifiedTiers.find((tier) => tier === (data.qualifiedTier ?? data.qualified_tier)),
    instructions: body,
  });
}

/** A file of the company is checked like a mode that is saved. */
export function userMode(fileKey: string, text: string): ModeFields {
  const { data, body } = parseFrontMatter(text);
  if (Object.keys(data).length === 0) throwBadRequest('no front matter.');
  const statedKey = readText(data.key, 'key');
  const input = {
    name: readText(data.name, 'name'),
    description: readText(data.description, 'description'),
    category: readText(data.category, 'category'),
    verifier: readText(data.verifier, 'verifier'),
    workspace: readText(data.workspace, 'workspace'),
    minTier: readText(data.minTier ?? data.min_tier, 'minTier'),
    qualifiedTier: readText(data.qualifiedTier ?? data.qualified_tier, 'qualifiedTier'),
    skills: readList(data.skills, 'skills'),
    tools: readList(data.tools, 'tools'),
    instructions: body,
  };
  const key = readModeFileKey(fileKey, 'file name');
  if (statedKey && statedKey.toLowerCase() !== key)
    throwBadRequest(`key: '${statedKey}' does not match the file name.`);
  return checkMode(key, input);
}

function readText(value: unknown, field: string): string | undefined {
  if (!isGiven(value)) return undefined;
  return typeof value === 'string' ? value.trim() : throwBadRequest(`${field}: text expected.`);
}

function readList(value: unknown, field: string): string[] | undefined {
  if (!isGiven(value)) return undefined;
  return typeof value === 'string' || Array.isArray(value)
    ? stringList(value)
    : throwBadRequest(`${field}: a list expected.`);
}

export function modeFileText(mode: ModeFields): string {
  const header = [
    // A key such as "2024" or "true" would not read back as a text.
    `key: ${/^(\d+|true|false|null)$/.test(mode.key) ? yamlText(mode.key) : mode.key}`,
    `name: ${yamlText(mode.name)}`,
    `description: ${yamlText(mode.description)}`,
    listLines('skills', mode.skills),
    listLines('tools', mode.tools),
    `category: ${mode.category}`,
    mode.workspace && `workspace: ${mode.workspace}`,
    mode.verifier && `verifier: ${yamlText(mode.verifier)}`,
    mode.minTier && `minTier: ${mode.minTier}`,
    mode.qualifiedTier && `qualifiedTier: ${mode.qualifiedTier}`,
  ];
  return `---\n${header.filter(Boolean).join('\n')}\n---\n\n${mode.instructions}\n`;
}

function yamlText(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}

function listLines(name: string, entries: string[]): string {
  return entries.length === 0
    ? `${name}: []`
    : [`${name}:`, ...entries.map((entry) => `  - ${yamlText(entry)}`)].join('\n');
}
