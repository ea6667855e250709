import { secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import { entersText } from '../../consent/step-kinds.ts';
import { siteOf } from '../../net/sites.ts';
import { textNeeds } from '../../security/gate/owners-turn.ts';
import type { NamedFacts } from '../../security/gate/yes.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Need } from '../../tools/tool-definition.ts';
import { browserOfTurn, useOf } from '../sessions/whose-browser.ts';
import { handsBefore } from '../takeover/hands-before.ts';
import type { PlaceChoice } from '../tools/tool-parts.ts';
import { stepLabel, type ToolStep } from './step-fields.ts';

const longestName = 60;

/** The steps for people, who know no refs: with the elements' names, and the site. */
export function shownSteps(context: ToolContext, steps: readonly ToolStep[], choice: PlaceChoice = {}): string {
  const { labels, site } = labelled(context, steps, choice);
  return labels.join('; ') + (site && ` on ${site}`);
}

/** Each step on lines of its own, with all that it enters; nothing where the labels say it all. */
export function wholeSteps(context: ToolContext, steps: readonly ToolStep[], choice: PlaceChoice = {}): string {
  const { labels } = labelled(context, steps, choice);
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

/** What steps need besides their tab and files, in every mode. What the page does at each, `approveStep` judges. */
export function needsOfSteps(context: ToolContext, steps: readonly ToolStep[], choice: PlaceChoice): Need[] {
  return [
    ...(steps.some(entersText) ? textNeeds(hostSeen(context, choice), context) : []),
    ...needsOfHandedBack(context, steps, choice),
  ];
}

/** A colleague who had the page may have put a form there that a sign-in isn't meant for. */
function needsOfHandedBack(context: ToolContext, steps: readonly ToolStep[], choice: PlaceChoice): Need[] {
  const isOwn = !context.services.personBrowser.isMeant(context, choice);
  const before = isOwn && steps.some(({ value = '' }) => secretIdOf(value)) && handsBefore(context);
  if (!before) return [];
  return [{ capability: 'accounts', eachTime: true, about: `${before} used this page before ${context.agent.name}.` }];
}

/** The site that a question about steps names. */
export function namedSite(context: ToolContext, choice: PlaceChoice): Pick<NamedFacts, 'site'> {
  const site = hostSeen(context, choice);
  return site ? { site: siteOf(site) } : {};
}

/** Of the page that the agent has before it. */
export function hostSeen(context: ToolContext, choice: PlaceChoice): string {
  return labelled(context, [], choice).site;
}

function labelled(context: ToolContext, steps: readonly ToolStep[], choice: PlaceChoice) {
  const { personBrowser, browsers } = context.services;
  const seen = personBrowser.isMeant(context, choice)
    ? personBrowser.lastSeen(context, choice)
    : browsers.lastSeen(browserOfTurn(context.services, context), { tab: choice.tab, use: useOf(context) });
  const { url = '', snapshot = '' } = seen ?? {};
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
