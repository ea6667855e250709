import { secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { stepLabel, type ToolStep } from './step-fields.ts';

const longestName = 60;

/** The steps for people, who know no refs: with the elements' names, and the site. */
export function shownSteps(context: ToolContext, steps: readonly ToolStep[], tab?: string): string {
  const { labels, site } = labelled(context, steps, tab);
  return labels.join('; ') + (site && ` on ${site}`);
}

/** Each step on lines of its own, with all that it enters; nothing where the labels say it all. */
export function wholeSteps(context: ToolContext, steps: readonly ToolStep[], tab?: string): string {
  const { labels } = labelled(context, steps, tab);
  const entered = steps.map(({ value = '', values = [], files = [] }) =>
    [secretIdOf(value) ? '' : value, ...values, ...files].filter(Boolean).join(', '),
  );
  if (steps.length === 1 && !entered[0]) return '';
  const lines = labels.map((label, index) => {
    const text = entered[index]?.replace(/\r\n|[\r\n\u2028\u2029]/g, '\n  ');
    return `${index + 1}. ${label}${text && `: ${text}`}`;
  });
  return lines.join('\n');
}

function labelled({ services, agent }: ToolContext, steps: readonly ToolStep[], tab?: string) {
  const { url = '', snapshot = '' } = services.browsers.lastSeen(agent.id, tab) ?? {};
  const labels = steps.map((step) => {
    const name = step.ref && nameIn(snapshot, step.ref);
    return name ? stepLabel(step).replace(`element ${step.ref}`, () => name) : stepLabel(step);
  });
  return { labels, site: urlHost(url) };
}

/** Such as 'textbox "Password"'. */
function nameIn(snapshot: string, ref: string): string | undefined {
  const line = snapshot.split('\n').find((one) => one.includes(`[ref=${ref}]`));
  const [, role, name] = /^\s*- '?(\w+) "((?:[^"\\]|\\.)+)"/.exec(line ?? '') ?? [];
  return role && name && `${role} "${firstChars(name.replace(/[\\"]/g, ''), longestName)}"`;
}
