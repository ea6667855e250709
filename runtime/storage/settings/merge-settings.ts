import { isDeepStrictEqual } from 'node:util';
import { changedList, type ListChange } from '../../../common/changed-list.ts';
import { isPlainObject, type JsonObject, ownValue } from '../../../common/json.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { type DefaultContext, defaultOf, type KeyDefinition } from './registry/definitions.ts';
import { settingsRegistry } from './registry/registry.ts';

const prototypeNames = ['__proto__', 'constructor', 'prototype'];

/**
 * Objects merge key by key, a `ListChange` changes the list, anything else replaces, and null takes the default. Shares nothing
 * with its arguments.
 */
export function mergeSettings(current: unknown, patch: unknown, defaults: unknown): unknown {
  if (!isPlainObject(patch)) return structuredClone(patch === undefined ? current : patch);
  if (isListChange(patch)) {
    const present = Array.isArray(current) ? current : [];
    return structuredClone(changedList(present, patch.add, patch.drop) ?? current);
  }
  const merged = isPlainObject(current) ? structuredClone(current) : {};
  for (const [key, value] of Object.entries(patch)) {
    if (value === undefined || prototypeNames.includes(key)) continue;
    const byDefault = memberOf(defaults, key);
    if (value !== null) merged[key] = mergeSettings(memberOf(merged, key), value, byDefault);
    else if (byDefault === undefined) delete merged[key];
    else merged[key] = structuredClone(byDefault);
  }
  return merged;
}

function isListChange(patch: JsonObject): patch is JsonObject & ListChange {
  const parts = Object.entries(patch);
  return parts.length > 0 && parts.every(([key, part]) => ['add', 'drop'].includes(key) && Array.isArray(part));
}

/** Leaves in the optional sections only what differs from the defaults, and removes those left empty. In place. */
export function pruneOptionalSections(settings: Settings, context: DefaultContext): void {
  for (const { key, keys, optional } of settingsRegistry) {
    if (optional && prune(settings[key], keys, context)) delete settings[key];
  }
}

/** Says whether nothing is left. */
function prune(object: unknown, keys: KeyDefinition[], context: DefaultContext): boolean {
  if (!isPlainObject(object)) return false;
  for (const definition of keys) {
    if (isDefault(object, definition, context)) delete object[definition.key];
  }
  return Object.keys(object).length === 0;
}

function isDefault(object: JsonObject, definition: KeyDefinition, context: DefaultContext): boolean {
  const value = object[definition.key];
  return definition.keys
    ? prune(value, definition.keys, context)
    : isDeepStrictEqual(value, defaultOf(definition, context));
}

function memberOf(object: unknown, key: string): unknown {
  return isPlainObject(object) ? ownValue(object, key) : undefined;
}
