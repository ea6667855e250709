import { dropUndefined } from '../../../../common/columns.ts';
import { asObject, isPlainObject } from '../../../../common/json.ts';
import type { McpTool, McpToolAnnotations } from '../app-connection.ts';
import { cleanLabel, cleanProse } from './clean-text.ts';

const maxSchemaChars = 100_000;
const toolName = /^[^\s\u0000-\u001f\u007f]{1,128}$/;

/** Nothing for a tool that agents could not call. */
export function readTool(entry: unknown): McpTool | undefined {
  const { name, inputSchema, title, description, annotations } = asObject(entry);
  if (typeof name !== 'string' || !toolName.test(name) || !isPlainObject(inputSchema)) return undefined;
  if (JSON.stringify(inputSchema).length > maxSchemaChars) return undefined;
  return dropUndefined({
    name,
    inputSchema,
    title: cleanLabel(title, 200),
    description: cleanProse(description, 4000),
    annotations: readAnnotations(asObject(annotations)),
  });
}

function readAnnotations(given: Record<string, unknown>): McpToolAnnotations | undefined {
  const hint = (name: string) => (typeof given[name] === 'boolean' ? given[name] : undefined);
  const annotations = dropUndefined({
    title: cleanLabel(given.title, 200),
    readOnlyHint: hint('readOnlyHint'),
    destructiveHint: hint('destructiveHint'),
    idempotentHint: hint('idempotentHint'),
    openWorldHint: hint('openWorldHint'),
  });
  return Object.keys(annotations).length > 0 ? annotations : undefined;
}
