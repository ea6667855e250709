import { isPlainObject, type JsonObject } from '../json.ts';
import { cliProviders } from './coding-agents.ts';
import { connectionIdPattern, connectionKeyPattern, protocolIds } from './connection-entry.ts';
import { isModelName, modelUses } from './model-uses.ts';
import { resolveConnection } from './resolve-connection.ts';

/** These mean something else where a routing value names a connection. */
const reservedIds: readonly string[] = ['auto', 'off', 'local', ...cliProviders];
const textFields = ['name', 'url', 'key'];
const fields = [...textFields, 'protocol', 'models'];

export function isConnectionId(id: string): boolean {
  return connectionIdPattern.test(id) && !reservedIds.includes(id);
}

/** The first thing wrong with an entry of the settings section `providers`, if any. */
export function checkProvidersEntry(id: string, entry: unknown): string | undefined {
  if (!isConnectionId(id)) {
    return `${id}: an id of lower case letters, digits and dashes, none of ${reservedIds.join(', ')}`;
  }
  if (!isPlainObject(entry)) return `${id}: an object`;
  const problem = fieldProblem(entry) ?? modelsProblem(entry.models);
  if (problem) return `${id}.${problem}`;
  const connection = resolveConnection(id, entry);
  return 'problem' in connection ? connection.problem : undefined;
}

function fieldProblem(entry: JsonObject): string | undefined {
  const unknown = Object.keys(entry).find((field) => !fields.includes(field));
  if (unknown !== undefined) return `${unknown}: name, protocol, url, key or models`;
  const notText = textFields.find((field) => entry[field] !== undefined && typeof entry[field] !== 'string');
  if (notText) return `${notText}: text`;
  if (entry.protocol !== undefined && !protocolIds.some((protocol) => protocol === entry.protocol)) {
    return `protocol: ${protocolIds.join(' | ')}`;
  }
  if (typeof entry.key === 'string' && !connectionKeyPattern.test(entry.key.trim())) {
    return 'key: a handle secret://<id> of the secrets catalog (the value itself stays out of this file)';
  }
  return undefined;
}

function modelsProblem(models: unknown = []): string | undefined {
  if (!Array.isArray(models)) return 'models: a list';
  for (const model of models) {
    const { id, uses = [] }: JsonObject = isPlainObject(model) ? model : { id: model };
    if (!isModelName(id)) return 'models: a model name without spaces, or { "id": … }';
    if (!Array.isArray(uses) || !uses.every((use) => modelUses.includes(use))) {
      return `models: uses from ${modelUses.join(', ')}`;
    }
  }
  return undefined;
}
