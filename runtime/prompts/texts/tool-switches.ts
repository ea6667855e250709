import type { TemplateValues } from './render-template.ts';
import { renderSectionsOnly } from './render-template.ts';

/** `has_tasks_add` for the tool `tasks.add`: a text names a tool only inside its switch. */
export function toolSwitches(tools: readonly { name: string }[]): TemplateValues {
  return Object.fromEntries(tools.map(({ name }) => [`has_${name.replaceAll('.', '_')}`, 'yes']));
}

/** For a text that is to be edited: its tool switches are decided, all else stays as written. */
export function decideToolSwitches(template: string, tools: readonly { name: string }[]): string {
  const allOff = Object.fromEntries((template.match(/has_[a-z_]+/g) ?? []).map((name) => [name, '']));
  return renderSectionsOnly(template, { ...allOff, ...toolSwitches(tools) });
}
