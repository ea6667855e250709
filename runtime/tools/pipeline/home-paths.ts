import { join } from 'node:path';
import type { JsonObject } from '../../../common/json.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { usualPathArgs } from '../usual-path-args.ts';

/** People write "~/Documents", and agents repeat it. Else a file would go into a folder of that name in the workspace. */
export function withHomePaths({ needs }: ToolDefinition, args: JsonObject, home: string): JsonObject {
  const whole = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(whole);
    return typeof value === 'string' && /^~(?=$|[\\/])/.test(value) ? join(home, value.slice(1)) : value;
  };
  const names = (needs ? (needs.files ?? []) : usualPathArgs).filter((name) => name in args);
  return { ...args, ...Object.fromEntries(names.map((name) => [name, whole(args[name])])) };
}
