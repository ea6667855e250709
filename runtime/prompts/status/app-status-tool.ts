import { countOf, cutText, cutTrimmed } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { dotted, joined, section } from '../../../common/text/wording.ts';
import { modelUsesLine } from '../../models/uses/model-uses.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { textResult } from '../../tools/tool-result.ts';
import { type AppStatusFacts, appStatusFacts } from './app-status-facts.ts';

const maxChars = 1650;

export const appStatusTool = defineTool({
  name: 'app.status',
  description:
    "Shows this app's state: agents, accounts, models, linked PCs, phones and bridges. It is the one-call overview; devices.list, models.list and spaces.list hold the detail.",
  fields: {},
  category: 'read',
  does: 'reads',
  shows: 'inside',
  needs: {},
  describe: () => reversibleEffect("Read the app's state"),
  run(_, { services }) {
    const facts = appStatusFacts(services);
    return { ...textResult(appStatusText(facts) || "The app's state could not be read right now."), structured: facts };
  },
});

const leastItemChars = 12;

/** As many items as fit into `limit` characters, then how many more there are. The first one always shows. */
export function fitList(
  prefix: string,
  items: readonly string[],
  limit: number,
  separator = ', ',
  none = 'none',
): string {
  const [first, ...others] = items;
  if (first === undefined) return cutText(prefix + none, limit);
  const more = (rest: number) => (rest > 0 ? ` +${rest} more` : '');
  let rest = others.length;
  const room = limit - prefix.length - more(rest).length;
  if (first.length > room) return prefix + cutText(first, Math.max(leastItemChars, room)) + more(rest);
  let line = prefix + first;
  for (const item of others) {
    if ((line + separator + item + more(rest - 1)).length > limit) break;
    line += separator + item;
    rest--;
  }
  return line + more(rest);
}

type Fact<Key extends keyof AppStatusFacts> = NonNullable<AppStatusFacts[Key]>;

function appStatusText(facts: AppStatusFacts): string {
  const text = section('## App status (live)', appStatusLines(facts));
  return cutTrimmed(text, maxChars);
}

function appStatusLines(facts: AppStatusFacts): string[] {
  const { onboarding, spaces, agents, accounts, models, uses, routing, linkedPcs, phones, bridges } = facts;
  const spaceNames = spaces?.map(({ name, kind }) => `${short(name)} (${kind})`);
  const accountNames = accounts?.map(
    ({ label, provider, state, plan, hold }) =>
      `${label} (${joined(', ', [provider, state, plan && `plan ${plan}`, hold])})`,
  );
  const pcNames = linkedPcs?.map(({ name, online }) => `${short(name)} (${online ? 'online' : 'offline'})`);
  const bind = phones?.bind && `browsers reach this PC over ${phones.bind}`;
  return presentTexts([
    onboarding && `- First run: ${onboarding.completed ? 'finished' : 'not finished'}`,
    spaceNames && fitList('- Spaces: ', spaceNames, 150),
    agents && agentsLine(agents),
    accountNames && fitList('- Accounts: ', accountNames, 320, '; ', 'none connected'),
    models && cutText(modelsLine(models), 130),
    uses && cutText(`- ${modelUsesLine(uses)}`, 300),
    routing && `- Routing: cost mode ${routing.costMode} · paid use ${routing.paidFallback ? 'on' : 'off'}`,
    pcNames && fitList('- Linked PCs: ', pcNames, 130),
    phones && cutText(dotted([`- Paired phones/browsers: ${phones.paired}`, bind]), 100),
    bridges && cutText(bridgesLine(bridges), 90),
  ]);
}

function short(name: string): string {
  return cutText(name, 32);
}

function agentsLine({ active, bySpace }: Fact<'agents'>): string {
  const start = `- Agents: ${active} active`;
  const [first] = bySpace;
  if (!first?.space) return cutText(start + managersSuffix(first?.managers ?? []), 230);
  const groups = bySpace.map(({ space, count, managers }) => `${short(space)} ${count}${managersSuffix(managers)}`);
  return fitList(`${start} – `, groups, 230, ' · ');
}

function managersSuffix(names: string[]): string {
  if (names.length === 0) return '';
  const rest = names.length > 2 ? ` +${names.length - 2}` : '';
  return ` (${names.length > 1 ? 'managers' : 'manager'} ${names.slice(0, 2).map(short).join(', ')}${rest})`;
}

function modelsLine({ strong, other }: Fact<'models'>): string {
  if (strong.length > 0) return `- Strong model: usable – ${strong.slice(0, 3).map(short).join(', ')}`;
  return `- Strong model: none usable (${other.length > 0 ? `usable: ${other.slice(0, 2).join(', ')}` : 'no model usable'})`;
}

function bridgesLine({ telegram, byStatus }: Fact<'bridges'>): string {
  if (telegram === 0) return '- Chat bridges: Telegram off';
  const counts = Object.entries(byStatus).map(([status, count]) => `${count} ${status}`);
  return `- Chat bridges: Telegram on – ${countOf(telegram, 'chat')} (${counts.join(', ')})`;
}
