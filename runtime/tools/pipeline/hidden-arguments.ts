import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { maskStrings } from '../../../common/redaction/mask-strings.ts';
import { isSensitiveName } from '../../../common/redaction/sensitive-names.ts';
import { hideValue } from '../../security/secrets/vault/without-values.ts';
import type { ToolDefinition } from '../tool-definition.ts';

type Hiding = Pick<ToolDefinition, 'hideArgs' | 'vaultArgs'>;

/** What may be kept of arguments that are not checked yet. Where a tool takes secrets, one may stand under any name. */
export function uncheckedArguments(
  { hideArgs = [], vaultArgs = [], inputSchema: { properties = {} } }: ToolDefinition,
  given: unknown,
): JsonObject | undefined {
  if (!isPlainObject(given) || hideArgs.length + vaultArgs.length > 0) return undefined;
  const isOpen = (name: string) => Object.hasOwn(properties, name) || !isSensitiveName(name, 'app');
  return Object.fromEntries(Object.entries(given).map(([name, value]) => [name, isOpen(name) ? value : '[hidden]']));
}

/** The arguments as they may be kept: `hidden` says what stands for one that the tool hides. */
export function withoutHidden(
  args: JsonObject,
  { hideArgs = [], vaultArgs = [] }: Hiding = {},
  hidden: (value: unknown) => string = () => '[hidden]',
): JsonObject {
  const shown = Object.entries(args).map(([name, value]) => {
    if (vaultArgs.includes(name)) return [name, '[hidden]'];
    return [name, hideArgs.includes(name) ? hidden(value) : value];
  });
  // A value on its way into the vault may be repeated in another argument, and nothing masks it yet.
  const values = vaultArgs.map((name) => args[name]).filter((value) => typeof value === 'string');
  return values.reduce(
    (rest, value) => maskStrings(rest, (text) => hideValue(text, value)),
    Object.fromEntries(shown) as JsonObject,
  );
}
