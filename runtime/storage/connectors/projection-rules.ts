import { isPlainObject } from '../../../common/json.ts';

/** Of each tool's answer, the list that is kept and the fields of its rows. */
export type ProjectionRules = ReadonlyMap<string, ProjectionRule>;

export interface ProjectionRule {
  rowsField: string;
  fields: readonly string[];
}

const maxTools = 500;
const maxToolNameChars = 256;
const maxFields = 64;

export function parseProjectionRules(value: unknown): ProjectionRules | 'invalid' {
  if (!isPlainObject(value)) return 'invalid';
  const entries = Object.entries(value);
  const isValid =
    entries.length > 0 &&
    entries.length <= maxTools &&
    entries.every(([tool, rule]) => tool !== '' && tool.length <= maxToolNameChars && isRule(rule));
  return isValid ? new Map(entries as [string, ProjectionRule][]) : 'invalid';
}

function isRule(value: unknown): value is ProjectionRule {
  if (!isPlainObject(value) || Object.keys(value).length !== 2) return false;
  const { rowsField, fields } = value;
  return (
    isFieldName(rowsField) &&
    Array.isArray(fields) &&
    fields.length > 0 &&
    fields.length <= maxFields &&
    fields.every(isFieldName) &&
    new Set(fields).size === fields.length
  );
}

function isFieldName(value: unknown): boolean {
  return (
    typeof value === 'string' &&
    /^[A-Za-z_][\w-]{0,79}$/.test(value) &&
    !['__proto__', 'constructor', 'prototype'].includes(value)
  );
}
