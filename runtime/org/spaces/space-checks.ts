import { type SpaceKind, spaceKindOf } from '../../../common/records/space.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { nameMax, rejectField } from '../fields/field-checks.ts';

export function checkSpaceKind(value: unknown): SpaceKind {
  return spaceKindOf(value) ?? rejectField('Choose a valid space kind.', 'kind');
}

/** "#1a2b3c", or the name of one of the pages' colours. */
export function checkColor(value: unknown): string {
  if (typeof value === 'string' && /^(#[0-9A-Fa-f]{6}|[a-z][a-z0-9-]{0,31})$/.test(value)) return value;
  return rejectField('Choose a valid color.', 'color');
}

/** The profile's company name in a form that passes as a space name. */
export function companySpaceName(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  return (
    oneLine(value.replace(/[\u0000-\u001f\u007f]/g, ' '))
      .slice(0, nameMax)
      .trim() || undefined
  );
}
