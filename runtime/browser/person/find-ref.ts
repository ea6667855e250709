import type { ElementTarget } from '../../../common/browser/element-target.ts';
import { OstrelError } from '../../../common/errors.ts';
import { targetName } from '../steps/resolve-target.ts';

const mostShown = 8;

/** The words by which the element is looked for. */
export function queryOf({ role = '', name, label, placeholder, text }: ElementTarget): string {
  return `${role} ${nameOf({ name, label, placeholder, text })}`.trim();
}

/** The ref of the one line of the page's outline that the agent means. */
export function refIn(found: string, target: ElementTarget): string {
  const { role, exact, nth } = target;
  const name = nameOf(target);
  const isNamed = (line: string) => line.includes(JSON.stringify(name)) || line.endsWith(`: ${name}`);
  const lines = found
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => refOf(line) !== undefined)
    .filter((line) => !role || line.replace(/^- /, '').split(/[\s:]/)[0]?.toLowerCase() === role.toLowerCase())
    .filter((line) => !(exact && name) || isNamed(line));
  const named = lines.filter((line) => name && isNamed(line));
  // "Save" means the button "Save", though "Save as" holds the word too.
  const meant =
    nth === undefined ? (lines.length > 1 && named.length === 1 ? named : lines) : lines.slice(nth, nth + 1);
  const [line = ''] = meant;
  const ref = refOf(line);
  if (ref !== undefined && meant.length === 1) return ref;
  const what = targetName(target);
  if (lines.length === 0) throw new OstrelError('not_found', `Nothing in the person's tab matches ${what}.`);
  throw new OstrelError(
    'conflict',
    `${lines.length} elements match ${what}: ${lines.slice(0, mostShown).join('; ')} – I take the ref of the one I mean, or nth.`,
  );
}

function nameOf({ name, label, placeholder, text }: ElementTarget): string {
  return name || label || placeholder || text || '';
}

function refOf(line: string): string | undefined {
  return /\[ref=((?:f\d+)?s\d+)\]/.exec(line)?.[1];
}
