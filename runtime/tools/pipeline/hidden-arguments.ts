import type { JsonObject } from '../../../common/json.ts';
import { maskStrings } from '../../../common/redaction/mask-strings.ts';
import { hideValue } from '../../security/secrets/vault/without-values.ts';
import type { ToolDefinition } from '../tool-definition.ts';

type Hiding = Pick<ToolDefinition, 'hideArgs' | 'vaultArgs'>;

/** Else a secret may stand under any name in arguments that are not checked yet. */
export function takesNoSecrets({ hideArgs = [], vaultArgs = [] }: Hiding): boolean {
  return hideArgs.length + vaultArgs.length === 0;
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
