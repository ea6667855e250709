import { asObject, asText, trimmed } from '../../../../common/json.ts';
import type { RunItem } from '../../../../common/records/run.ts';
import type { IconName } from '../../controls/icon-names.ts';
import { type StepPhrase, toolStepPhrase } from '../tool-step-phrase.ts';

export const toolStepIcons = {
  command: 'terminal-window',
  read: 'file-text',
  edit: 'pencil-simple',
  search: 'magnifying-glass',
  list: 'folder',
  web: 'globe',
  browser: 'globe',
  computer: 'monitor',
  chat: 'chat-text',
  task: 'list-checks',
  agent: 'users',
  memory: 'lightbulb',
  image: 'image',
  mcp: 'plugs',
  plan: 'list-checks',
  tool: 'wrench',
} as const satisfies Record<string, IconName>;

/** A call may bring its own words. */
export function stepOfCall({ name = 'Tool', data }: RunItem): StepPhrase {
  const phrase = toolStepPhrase(name, asObject(data.args), trimmed(data.summary) || trimmed(data.title));
  const { kind, verb, active, target, mono } = asObject(data.step);
  if (!isStepKind(kind) || typeof target !== 'string') return phrase;
  return { kind, verb: asText(verb), active: asText(active ?? verb), target: target || name, mono: mono === true };
}

function isStepKind(kind: unknown): kind is keyof typeof toolStepIcons {
  return typeof kind === 'string' && Object.hasOwn(toolStepIcons, kind);
}
