import { firstChars } from '../../../common/text/cut-text.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { stepLabel, type ToolStep } from './step-fields.ts';

const longestName = 60;

/** The steps for people, who know no refs: with the elements' names, and the site. */
export function shownSteps({ services, agent }: ToolContext, steps: readonly ToolStep[], tab?: string): string {
  const { url = '', snapshot = '' } = services.browsers.lastSeen(agent.id, tab) ?? {};
  const site = urlHost(url);
  const labels = steps.map((step) => {
    const name = step.ref && nameIn(snapshot, step.ref);
    return name ? stepLabel(step).replace(`element ${step.ref}`, () => name) : stepLabel(step);
  });
  return labels.join('; ') + (site && ` on ${site}`);
}

/** Such as 'textbox "Password"'. */
function nameIn(snapshot: string, ref: string): string | undefined {
  const line = snapshot.split('\n').find((one) => one.includes(`[ref=${ref}]`));
  const [, role, name] = /^\s*- '?(\w+) "((?:[^"\\]|\\.)+)"/.exec(line ?? '') ?? [];
  return role && name && `${role} "${firstChars(name.replace(/[\\"]/g, ''), longestName)}"`;
}
