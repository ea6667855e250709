import { capitalized } from '../../../../common/text/cut-text.ts';
import { type DefaultContext, defaultOf, type KeyDefinition } from '../registry/definitions.ts';
import { compactValue } from './format-value.ts';

/** What the key does, what is allowed and its default: the comment in settings.json and the schema's description. */
export function describeKey(definition: KeyDefinition, context: DefaultContext): string {
  const ofThisPc = typeof definition.default === 'function' ? ' (this PC)' : '';
  const byDefault = definition.keys ? '' : `Default: ${shown(defaultOf(definition, context))}${ofThisPc}`;
  return [definition.about, allowedValues(definition), byDefault].filter(Boolean).join('. ');
}

function allowedValues({ type, options, min, max, allowed = '' }: KeyDefinition): string {
  if (type === 'number' || type === 'integer') return `From ${min} to ${max}${allowed && ` (${allowed})`}`;
  if (!options) return capitalized(allowed);
  return type === 'array' ? `Any of: ${options.map(shown).join(', ')}` : `Options: ${options.map(shown).join(' | ')}`;
}

function shown(value: unknown): string {
  return typeof value === 'string' && value !== '' ? value : compactValue(value);
}
