import { isPlainObject, type JsonObject } from '../../../../common/json.ts';
import type { Settings } from '../../../../common/settings/settings.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import type { HeldSections } from '../apply-settings-data.ts';
import { type DefaultContext, defaultOf, type KeyDefinition } from '../registry/definitions.ts';
import { isSettingsSection, settingsRegistry } from '../registry/registry.ts';
import { describeKey } from './describe-key.ts';
import { formatValue } from './format-value.ts';
import { schemaFileName } from './render-settings-schema.ts';

const header = `// Tamsel settings: every setting of the app with its current value.
// Above each key: what it does, the allowed values and the default. Change a value and save; the app applies it
// within a second. An invalid value is not applied (the last good value stays) and a short notice says why.
// null means the default. The app writes this file again after each change, so these lines stay current.`;

const step = '  ';

/** The text of settings.json. A held section shows the person's own values, and above them why they do not count. */
export function renderSettingsFile(
  settings: Settings,
  context: DefaultContext,
  held: HeldSections = new Map(),
  details: ReadonlyMap<string, string> = new Map(),
): string {
  // The reason may quote a name from the file, and a line break in it would end the comment.
  const notApplied = (name: string) =>
    `Not applied (${oneLine(details.get(name) ?? 'an invalid value')}) – the last good values are used until this is fixed.`;

  const sections = settingsRegistry.map(({ key, title, notes = [], keys }) => {
    const isHeld = held.has(key);
    const value = isHeld ? held.get(key) : (settings[key] ?? {});
    const text = isPlainObject(value) ? renderKeys(keys, value, step, { context, isHeld }) : formatValue(value, step);
    return entry(step, [title, ...notes, ...(isHeld ? [notApplied(key)] : [])], key, text);
  });
  const strangers = [...held]
    .filter(([name]) => !isSettingsSection(name))
    .map(([name, raw]) => entry(step, [notApplied(name)], name, formatValue(raw, step)));
  const entries = [entry(step, [], '$schema', `"./${schemaFileName}"`), ...sections, ...strangers];
  return `${header}\n{\n${entries.join(',\n\n')}\n}\n`;
}

function renderKeys(
  keys: KeyDefinition[],
  object: JsonObject,
  outer: string,
  how: { context: DefaultContext; isHeld: boolean },
): string {
  const indent = outer + step;
  const defined = keys
    .filter(({ key }) => !how.isHeld || object[key] !== undefined)
    .map((definition) => {
      const value = object[definition.key];
      const text =
        definition.keys && (value === undefined || isPlainObject(value))
          ? renderKeys(definition.keys, value ?? {}, indent, how)
          : formatValue(value === undefined ? defaultOf(definition, how.context) : value, indent);
      return entry(indent, [describeKey(definition, how.context)], definition.key, text);
    });
  const others = Object.entries(object)
    .filter(([name, value]) => value !== undefined && !keys.some(({ key }) => key === name))
    .map(([name, value]) => entry(indent, [], name, formatValue(value, indent)));
  const entries = [...defined, ...others];
  return entries.length === 0 ? '{}' : `{\n${entries.join(',\n')}\n${outer}}`;
}

function entry(indent: string, comments: string[], name: string, value: string): string {
  const lines = [...comments.map((comment) => `// ${comment}`), `${JSON.stringify(name)}: ${value}`];
  return lines.map((line) => indent + line).join('\n');
}
