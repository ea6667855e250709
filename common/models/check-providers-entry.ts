import { isPlainObject, type JsonObject } from '../json.ts';
import { cliProviders } from './coding-agents.ts';
import { type ConnectionEntry, connectionIdPattern, connectionKeyPattern, protocolIds } from './connection-entry.ts';
import { isModelName, modelUses } from './model-uses.ts';
import { resolveConnection } from './resolve-connection.ts';

/** These mean something else where a routing value names a connection. */
const reservedIds: readonly string[] = ['auto', 'off', 'local', ...cliProviders];

type Check = (value: unknown) => string | undefined;
const textProblem: Check = (value) => (value === undefined || typeof value === 'string' ? undefined : 'text');

const fieldProblems: Record<keyof ConnectionEntry, Check> = {
  name: textProblem,
  protocol: (value) =>
    value === undefined || protocolIds.some((id) => id === value) ? undefined : protocolIds.join(' | '),
  url: textProblem,
  key: (value) =>
    typeof value === 'string' && !connectionKeyPattern.test(value.trim())
      ? 'a handle secret://<id> of the secrets catalog (the value itself stays out of this file)'
      : textProblem(value),
  models: modelsProblem,
};

export function isConnectionId(id: string): boolean {
  return connectionIdPattern.test(id) && !reservedIds.includes(id);
}

/** The first thing wrong with an entry of the settings section `providers`, if any. */
export function checkProvidersEntry(id: string, entry: unknown): string | undefined {
  if (!isConnectionId(id)) {
    return `${id}: an id of lower case letters, digits and dashes, none of ${reservedIds.join(', ')}`;
  }
  if (!isPlainObject(entry)) return `${id}: an object`;
  const problem = fieldProblem(entry);
  if (problem) return `${id}.${problem}`;
  const connection = resolveConnection(id, entry);
  return 'problem' in connection ? connection.problem : undefined;
}

function fieldProblem(entry: JsonObject): string | undefined {
  const unknown = Object.keys(entry).find((field) => !Object.hasOwn(fieldProblems, field));
  const names = Object.keys(fieldProblems);
  if (unknown !== undefined) return `${unknown}: ${names.slice(0, -1).join(', ')} or ${names.at(-1)}`;
  for (const [field, problemOf] of Object.entries(fieldProblems)) {
    const problem = problemOf(entry[field]);
    if (problem) return `${field}: ${problem}`;
  }
  return undefined;
}

function modelsProblem(models: unknown = []): string | undefined {
  if (!Array.isArray(models)) return 'a list';
  for (const model of models) {
    const { id, uses = [] }: JsonObject = isPlainObject(model) ? model : { id: model };
    if (!isModelName(id)) return 'a model name without spaces, or { "id": … }';
    if (!Array.isArray(uses) || !uses.every((use) => modelUses.includes(use))) {
      return `uses from ${modelUses.join(', ')}`;
    }
  }
  return undefined;
}
